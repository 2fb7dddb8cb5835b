/*
 * Shows the progress of recovery work from the settings store as a line of text, or nothing while
 * there is none.
 */
import { useSettingsStore } from '../settings/settings-store.ts'
import { progressText } from './recovery-wording.ts'

export function RecoveryProgressLine() {
  const progress = useSettingsStore((settings) => settings.recoveryProgress)
  return (
    progress && (
      <p role="status" className="text-[13px] text-soft tabular-nums">
        {progressText(progress)}
      </p>
    )
  )
}
