/*
 * Starts the idle caret handling and renders the shell into the root element.
 */
import { createRoot } from 'react-dom/client'
import { restCaretWhenIdle } from './controls/resting-caret.ts'
import { ShellRoot } from './root/shell-root.tsx'
import './styles.css'

restCaretWhenIdle()
createRoot(document.getElementById('root')!).render(<ShellRoot />)
