import { Bug } from 'lucide-react'
import { Button } from '../controls/button.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'

export function ReportIssueButton({ issue }: { issue: string }) {
  return (
    <Button variant="outline" size="sm" onClick={() => useShellUiStore.getState().openBugReport(issue)}>
      <Bug size={14} aria-hidden className="@max-xs:hidden" />
      Report this issue
    </Button>
  )
}
