/*
 * Mounts the page into the root element, which must already exist.
 */
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.scss'

createRoot(document.getElementById('root')!).render(<App />)
