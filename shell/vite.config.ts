import tailwindcss from '@tailwindcss/vite'
import react from '@vitejs/plugin-react'
import { build as bundle } from 'rolldown'
import { parseAst } from 'rolldown/parseAst'
import { defineConfig, type Plugin } from 'vite'

/** From a file Chromium loads neither module scripts nor style sheets asked for with CORS. */
function classicPage(): Plugin {
  return {
    name: 'classic-page',
    apply: 'build',
    enforce: 'post',
    transformIndexHtml: {
      order: 'post',
      handler: (html) =>
        html.replace('<script type="module" crossorigin', '<script defer').replace(' crossorigin', ''),
    },
  }
}

/** Longer than any name that the minifier gives. */
const SHORTEST_GLOBAL = 3

/**
 * Hands a script all that it takes from the page's global scope when it starts. The scripts of a page share that scope, so an
 * app's own `const URL` would otherwise stand in for the browser's. What changes, such as `innerWidth`, is read from `window`.
 */
function withOwnGlobals(script: string): string {
  const names = new Set<string>()
  JSON.stringify(parseAst(script), function (this: { computed?: boolean }, key, value) {
    // The names of members are no variables.
    if ((key === 'property' || key === 'key') && !this.computed) return undefined
    if (value?.type === 'Identifier' && value.name.length >= SHORTEST_GLOBAL) names.add(value.name)
    return value
  })
  const globals = [...names]
  return `(function(${globals}){${script}})(${globals.map((name) => `window.${name}`)})`
}

/** The script that the window puts into the previewed app: a file of its own beside the page. */
function previewScript(): Plugin {
  return {
    name: 'preview-script',
    apply: 'build',
    async generateBundle() {
      const { output } = await bundle({
        input: `${import.meta.dirname}/preview-script/preview-script.ts`,
        output: { format: 'iife', minify: true },
        write: false,
      })
      this.emitFile({ type: 'asset', fileName: 'preview-script.js', source: withOwnGlobals(output[0].code) })
    },
  }
}

export default defineConfig({
  root: import.meta.dirname,
  base: './',
  plugins: [react(), tailwindcss(), classicPage(), previewScript()],
  // The previewed app is the same site as this server, and must not share a process with the page.
  server: { headers: { 'Origin-Agent-Cluster': '?1' } },
  build: {
    modulePreload: false,
    cssCodeSplit: false,
    chunkSizeWarningLimit: 2500,
    // For `scripts/licences.ts`.
    license: { fileName: '.vite/licences.json' },
    rolldownOptions: {
      output: { format: 'iife', codeSplitting: false },
      // Vite's loader for split pages has a use for it; this page is one classic script.
      onLog(level, log, report) {
        if (log.code !== 'EMPTY_IMPORT_META') report(level, log)
      },
    },
  },
})
