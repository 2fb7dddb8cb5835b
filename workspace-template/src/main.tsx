import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

// The dark colours of theme.css apply under the class "dark", which follows the system's setting.
const prefersDark = matchMedia('(prefers-color-scheme: dark)')
const followSystem = () => document.documentElement.classList.toggle('dark', prefersDark.matches)
prefersDark.addEventListener('change', followSystem)
followSystem()

createRoot(document.getElementById('root')!).render(<App />)
