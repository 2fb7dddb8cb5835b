/*
 * Sets Cloudscape's light or dark mode from the system's preference and keeps it in step, then
 * mounts the page.
 */
import '@cloudscape-design/global-styles/index.css'
import { applyMode, Mode } from '@cloudscape-design/global-styles'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

const prefersDark = matchMedia('(prefers-color-scheme: dark)')
const followSystem = () => applyMode(prefersDark.matches ? Mode.Dark : Mode.Light)
prefersDark.addEventListener('change', followSystem)
// The change event doesn't fire for the present setting, so the first mode is applied by hand.
followSystem()

createRoot(document.getElementById('root')!).render(<App />)
