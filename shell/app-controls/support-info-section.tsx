/*
 * Offers to export the support information or to clear it. The work and its success messages are
 * in support-info.ts; this section only starts it through an action store of its own.
 */
import { createAsyncAction } from '../bridge/async-action.ts'
import { Button } from '../controls/button.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { clearSupportInfo, exportSupportInfo } from './support-info.ts'
import { supportTexts } from './texts.ts'

export function SupportInfoSection() {
  // Both buttons share this one action store, so while an export runs, clearing is disabled too,
  // and the other way round.
  const { busy, run } = useOwnStore(createAsyncAction)
  return (
    <section className="flex flex-col gap-2.5">
      <h3>{supportTexts.heading}</h3>
      <div className="flex flex-wrap items-center gap-4 rounded-xl border border-line p-4">
        <div className="min-w-40 flex-1">
          <p className="font-medium">{supportTexts.title}</p>
          <p className="text-soft">{supportTexts.text}</p>
        </div>
        <div className="flex gap-2">
          <Button variant="outline" disabled={busy} onClick={() => run(exportSupportInfo)}>
            {supportTexts.export}
          </Button>
          <Button variant="outline" disabled={busy} onClick={() => run(clearSupportInfo)}>
            {supportTexts.clear}
          </Button>
        </div>
      </div>
    </section>
  )
}
