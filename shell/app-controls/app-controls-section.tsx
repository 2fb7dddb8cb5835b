/*
 * Stacks the three sections in one column; it hands them no props, so each finds its own state.
 */
import { AppStatusSection } from './app-status-section.tsx'
import { FolderAccessSection } from './folder-access-section.tsx'
import { SupportInfoSection } from './support-info-section.tsx'

export function AppControlsSection() {
  return (
    <div className="flex flex-col gap-6">
      <AppStatusSection />
      <FolderAccessSection />
      <SupportInfoSection />
    </div>
  )
}
