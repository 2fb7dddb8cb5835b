/*
 * Opens the bug report with the issue it was given. The store is read only on the click, so its
 * changes don't redraw the button.
 */
import { Bug } from 'lucide-react'
import { Button, type ButtonLook } from '../controls/button.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { reportTexts } from './texts.ts'

export function ReportIssueButton({ issue, size = 'sm' }: { issue: string; size?: ButtonLook['size'] }) {
  return (
    <Button variant="outline" size={size} onClick={() => useShellUiStore.getState().openBugReport(issue)}>
      <Bug size={14} aria-hidden className="@max-xs:hidden" />
      {reportTexts.reportIssue}
    </Button>
  )
}
