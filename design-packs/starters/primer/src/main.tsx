/*
 * Mounts the page inside Primer's providers; the auto colour mode follows the system's light or
 * dark setting.
 */
import { BaseStyles, ThemeProvider } from '@primer/react'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

createRoot(document.getElementById('root')!).render(
  <ThemeProvider colorMode="auto">
    <BaseStyles>
      <App />
    </BaseStyles>
  </ThemeProvider>,
)
