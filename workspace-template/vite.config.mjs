import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'

export default defineConfig({
  plugins: [react(), tailwindcss()],
  resolve: { tsconfigPaths: true },
  // Bundled before a page needs them: a page that loads while Vite bundles anew can stay white.
  optimizeDeps: { include: ['@radix-ui/react-slot', 'class-variance-authority'] },
})
