/*
 * Shows the design packs as a grid in a dialog, where one can be picked, put to use or undone. A
 * click in the grid only marks a pack in local state; the change itself starts at the footer
 * button, which hands the marked pack to changeDesign. Packs, active design, busy flag and
 * checkpoint come from the design pack store, while the shell UI store decides whether the dialog
 * is open.
 */
import { Check } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { DesignPackView } from '../../host/core/records/design-records.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { changeDesign, restorePreviousDesign } from './design-choice.ts'
import { useDesignPackStore } from './design-pack-store.ts'
import { DesignPackPreview } from './design-pictures.tsx'
import { chooserTexts, designTexts } from './texts.ts'

/**
 * Keeps no choice of its own: the caller passes selectedId in and hears of each click through
 * onSelect, so the mark moves only when the caller renders again with another id.
 */
function DesignPackGrid(props: {
  packs: DesignPackView[]
  selectedId: string | undefined
  onSelect(id: string): void
}) {
  return (
    <div className="grid grid-cols-2 gap-4 lg:grid-cols-3">
      {props.packs.map((pack) => {
        const selected = pack.id === props.selectedId
        return (
          <button
            key={pack.id}
            type="button"
            // biome-ignore lint/a11y/noAutofocus: else "Restore previous" has it, and one key too many undoes the app
            autoFocus={selected}
            aria-pressed={selected}
            onClick={() => props.onSelect(pack.id)}
            className="flex min-w-0 flex-col gap-2 rounded-xl text-left"
          >
            <span
              className={classes(
                'relative aspect-video w-full overflow-hidden rounded-xl border',
                selected ? 'border-ink ring-2 ring-ink' : 'border-line',
              )}
            >
              <DesignPackPreview pack={pack} />
              {selected && (
                <span className="absolute top-2 right-2 rounded-full bg-ink p-1 text-reverse">
                  <Check size={12} strokeWidth={3} aria-hidden />
                </span>
              )}
            </span>
            <span className="w-full truncate px-0.5 text-[13px] font-medium">{pack.label}</span>
          </button>
        )
      })}
    </div>
  )
}

function Chooser() {
  const { packs, active, loading, applying, error, lastCheckpoint } = useDesignPackStore()
  // The initial value is read on mount only. A later change of the active design does not move
  // this choice by itself; the key in CurrentChooser does that by mounting a new Chooser.
  const [chosenId, choose] = useState(active?.id)
  // A chosen id that is undefined or not among the packs falls back to the first pack. With no
  // packs at all selected is undefined, so the footer shows the prompt to select and a disabled
  // button.
  const selected = packs.find((pack) => pack.id === chosenId) ?? packs[0]
  return (
    <>
      <header className="flex items-center gap-4 border-b border-line py-4 pr-14 pl-6">
        <DialogTitle className="flex-1 text-lg">{chooserTexts.title}</DialogTitle>
        <DialogDescription className="sr-only">{chooserTexts.description}</DialogDescription>
        {lastCheckpoint !== null && (
          <Button variant="outline" size="sm" disabled={applying} onClick={restorePreviousDesign}>
            {chooserTexts.restore}
          </Button>
        )}
      </header>
      <section aria-label={chooserTexts.catalog} className="min-h-0 overflow-y-auto p-6">
        {packs.length === 0 ? (
          <p role="status" className="py-12 text-center text-soft">
            {loading ? designTexts.loading : (error ?? designTexts.none)}
          </p>
        ) : (
          <DesignPackGrid packs={packs} selectedId={selected?.id} onSelect={choose} />
        )}
      </section>
      <footer className="flex items-center justify-between gap-4 border-t border-line px-6 py-4">
        <span className="truncate font-medium">{selected?.label ?? chooserTexts.select}</span>
        {applying ? (
          <DoingLine text={chooserTexts.busy} className="h-9" />
        ) : selected && selected.id === active?.id ? (
          <span className="flex h-9 items-center gap-2 text-soft">
            <Check size={16} aria-hidden />
            {chooserTexts.current}
          </span>
        ) : (
          <Button disabled={!selected} onClick={() => selected && changeDesign(selected)}>
            {chooserTexts.use}
          </Button>
        )}
      </footer>
    </>
  )
}

/** When the app has got another design, that one shows in place of what was chosen before. */
function CurrentChooser() {
  // Takes the id alone, so a reload that brings a new object for the same design neither renders
  // this again nor resets the choice.
  const activeId = useDesignPackStore((designs) => designs.active?.id)
  // The void makes the effect return undefined, because React would take a returned value for a
  // cleanup function.
  useEffect(() => void useDesignPackStore.getState().load(), [])
  // The first load counts as a change too: before it the key and the choice are undefined, and
  // when the store then gets an active design, the new Chooser starts with that one marked.
  return <Chooser key={activeId} />
}

export function DesignChooserDialog() {
  // The open flag lives in a store and not in this component because changeDesign closes the
  // dialog from outside the component tree.
  const open = useShellUiStore((ui) => ui.designChooserOpen)
  return (
    <Dialog
      open={open}
      onOpenChange={useShellUiStore.getState().setDesignChooserOpen}
      described
      className="max-w-4xl"
    >
      <CurrentChooser />
    </Dialog>
  )
}
