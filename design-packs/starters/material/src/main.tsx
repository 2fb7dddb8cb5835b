/*
 * Mounts the page into the root element, which must already exist.
 */
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

createRoot(document.getElementById('root')!).render(<App />)
