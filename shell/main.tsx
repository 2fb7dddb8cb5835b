import { createRoot } from 'react-dom/client'
import { ShellRoot } from './root/shell-root.tsx'
import './styles.css'

createRoot(document.getElementById('root')!).render(<ShellRoot />)
