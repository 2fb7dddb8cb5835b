/*
 * Mounts the page inside Fluent's theme provider and renders it again whenever the system switches
 * between light and dark.
 */
import { FluentProvider, webDarkTheme, webLightTheme } from '@fluentui/react-components'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

/**
 * Created once and reused by each render, so a theme change updates the page and keeps its state.
 */
const root = createRoot(document.getElementById('root')!)
const prefersDark = matchMedia('(prefers-color-scheme: dark)')

function render() {
  root.render(
    <FluentProvider theme={prefersDark.matches ? webDarkTheme : webLightTheme}>
      <App />
    </FluentProvider>,
  )
}
prefersDark.addEventListener('change', render)
render()
