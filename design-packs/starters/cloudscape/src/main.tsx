import '@cloudscape-design/global-styles/index.css'
import { applyMode, Mode } from '@cloudscape-design/global-styles'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

applyMode(matchMedia('(prefers-color-scheme: dark)').matches ? Mode.Dark : Mode.Light)

createRoot(document.getElementById('root')!).render(<App />)
