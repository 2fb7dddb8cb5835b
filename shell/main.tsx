import { createRoot } from 'react-dom/client'
import { ShellRoot } from './screens/shell-root.tsx'
import './styles.css'

createRoot(document.getElementById('root')!).render(<ShellRoot />)
