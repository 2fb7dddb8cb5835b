import { FluentProvider, webDarkTheme, webLightTheme } from '@fluentui/react-components'
import { createRoot } from 'react-dom/client'
import { App } from './App'
import './styles.css'

const theme = matchMedia('(prefers-color-scheme: dark)').matches ? webDarkTheme : webLightTheme

createRoot(document.getElementById('root')!).render(
  <FluentProvider theme={theme}>
    <App />
  </FluentProvider>,
)
