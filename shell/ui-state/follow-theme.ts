import { useShellUiStore } from './shell-ui-store.ts'

/** Keeps the class `dark` of the document in step with the chosen mode and, under "system", with the system. */
export function followTheme(): () => void {
  const system = matchMedia('(prefers-color-scheme: dark)')
  const apply = () => {
    const { theme } = useShellUiStore.getState()
    const dark = theme === 'dark' || (theme === 'system' && system.matches)
    document.documentElement.classList.toggle('dark', dark)
  }
  apply()
  system.addEventListener('change', apply)
  const stop = useShellUiStore.subscribe(apply)
  return () => {
    system.removeEventListener('change', apply)
    stop()
  }
}
