/*
 * Takes the place of an app that can't be opened and offers to delete its copy on this computer.
 * The access state chooses the title and text, while a store of its own carries the deletion with
 * its progress and error. A failed deletion is shown above the button.
 */
import { LockKeyhole } from 'lucide-react'
import type { WorkspaceAccessState } from '../../host/core/records/app-records.ts'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { createLocalCopy } from './app-removal.ts'
import { accessTexts } from './texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

export function AccessBlockedScreen({ access }: { access: WorkspaceAccessState }) {
  const copy = useOwnStore(createLocalCopy)
  // Without an active app there is nothing that a deletion could apply to, so the button stays
  // disabled.
  const noApp = useWorkspaceStore(({ activeId }) => activeId === null)
  // Only a detached app is called removed; whatever else blocks the access is shown as
  // unavailable.
  const { title, text } = access.detached ? accessTexts.removed : accessTexts.unavailable
  return (
    <section aria-label={title} className="grid flex-1 place-items-center overflow-y-auto p-6">
      <div className="flex max-w-md flex-col items-start gap-4">
        <LockKeyhole size={28} aria-hidden className="text-soft" />
        <h2 className="text-2xl tracking-tight">{title}</h2>
        <p className="text-[15px] leading-6 text-soft">{text}</p>
        <p className="rounded-xl border border-line bg-surface p-4 text-[13px] text-soft">
          {accessTexts.copies}
        </p>
        <Alert text={copy.error} />
        <Button variant="destructive" disabled={copy.deleting || noApp} onClick={copy.delete}>
          {copy.deleting ? accessTexts.deleting : accessTexts.delete}
        </Button>
      </div>
    </section>
  )
}
