/*
 * Offers the choice of model and thinking level in a popover above its trigger button. ModelPicker
 * works out from the current model which levels apply and passes them down; inside, either the
 * model list or the level list is shown. Both lists write to the model store and then call
 * onChosen, which closes the popover. The trigger reads the same store, so it shows the new choice
 * without being told.
 */
import { ArrowLeft, ChevronDown, ChevronRight } from 'lucide-react'
import { Popover } from 'radix-ui'
import { useId, useState } from 'react'
import type { ThinkingLevel } from '../../host/core/records/assistant-records.ts'
import { useChatStore } from '../chat/chat-store.ts'
import { Button } from '../controls/button.tsx'
import { Tooltip } from '../controls/tooltip.tsx'
import { useSettingsStore } from '../settings/settings-store.ts'
import { ModelList } from './model-list.tsx'
import { useModelStore } from './model-store.ts'
import { entryClass, moveAmongEntries, PickerEntry } from './picker-entry.tsx'
import { pickerTexts, THINKING_LEVEL_LABELS } from './texts.ts'

interface ViewProps {
  /**
   * Empty when the current model does not reason, which takes away everything about thinking in
   * the views.
   */
  levels: ThinkingLevel[]
  onChosen(): void
}

function ThinkingView({ levels, onChosen, onBack }: ViewProps & { onBack(): void }) {
  const { thinkingLevel, setThinkingLevel } = useModelStore()
  // A stored level that this model lacks cannot be marked, so the first one is marked and focused
  // instead. With levels a and b and a stored c, a gets the mark; the store keeps c until an entry
  // is clicked.
  const marked = levels.includes(thinkingLevel) ? thinkingLevel : levels[0]
  function choose(level: ThinkingLevel) {
    // Not awaited: the popover closes at once while the store takes care of the level.
    void setThinkingLevel(level)
    onChosen()
  }
  return (
    <>
      <div className="flex items-center gap-1 border-b border-line p-1.5 font-medium">
        <Button variant="ghost" size="icon-sm" data-entry aria-label={pickerTexts.back} onClick={onBack}>
          <ArrowLeft size={14} aria-hidden />
        </Button>
        {pickerTexts.thinking}
      </div>
      <div className="overflow-y-auto p-1.5">
        {levels.map((level) => (
          <PickerEntry
            key={level}
            marked={level === marked}
            autoFocus={level === marked}
            onClick={() => choose(level)}
          >
            {THINKING_LEVEL_LABELS[level]}
          </PickerEntry>
        ))}
      </div>
    </>
  )
}

/** Exists only while the popover is open, so every opening starts with the models and without a filter. */
function PickerViews({ levels, onChosen }: ViewProps) {
  const thinkingLevel = useModelStore((store) => store.thinkingLevel)
  const [view, setView] = useState<'models' | 'thinking'>('models')
  // Has to stay below the hooks, which must run in the same order on every render. Returning here
  // also unmounts ModelList, so its search and filter are gone when the reader comes back.
  if (view === 'thinking')
    return <ThinkingView levels={levels} onChosen={onChosen} onBack={() => setView('models')} />
  // The way to the thinking view appears only from two levels on, since with none or one there is
  // nothing to choose.
  return (
    <>
      {levels.length > 1 && (
        <div className="border-b border-line p-1.5">
          <button type="button" data-entry onClick={() => setView('thinking')} className={entryClass}>
            <span className="flex-1 font-medium">{pickerTexts.thinking}</span>
            <span className="text-soft">{THINKING_LEVEL_LABELS[thinkingLevel]}</span>
            <ChevronRight size={14} aria-hidden className="text-soft" />
          </button>
        </div>
      )}
      <ModelList onChosen={onChosen} />
    </>
  )
}

export function ModelPicker() {
  const { loaded, current, thinkingLevel, thinkingLevels } = useModelStore()
  // The trigger is disabled during a chat run, so the popover cannot be opened from it until the
  // run ends.
  const running = useChatStore((chat) => chat.running)
  // Undefined while the provider status has not arrived, when no model is current or when its
  // provider is not listed. In each of these cases neither the badge nor the notice shows.
  const blockedReason = useSettingsStore(
    ({ providerStatus }) =>
      providerStatus?.providers.find(({ id }) => id === current?.provider)?.blockedReason,
  )
  // Held here and not left to the popover, because choosing an entry has to close it too.
  const [open, setOpen] = useState(false)
  // Ties the badge to the trigger as its description. The badge is aria-hidden so that it is not
  // read as part of the button's name, but a description may still point at it.
  const badgeId = useId()

  // Uses || so that an empty name falls back to the id as well. Without a current model this is
  // undefined, and the trigger shows its substitute text.
  const name = current?.name || current?.id
  const levels = current?.reasoning ? thinkingLevels : []
  // Undefined without levels, which drops the level from both the visible button and its spoken
  // label.
  const level = levels.length > 0 ? THINKING_LEVEL_LABELS[thinkingLevel] : undefined
  // The parts are joined without a separator, so the texts must bring their own. Missing parts are
  // undefined here, and join turns those into empty strings.
  const label = [
    pickerTexts.select,
    name && pickerTexts.current(name),
    level && pickerTexts.thinkingAt(level),
  ]
  return (
    <Popover.Root open={open} onOpenChange={setOpen}>
      {/* Clicks into the app's frame never reach this page: the sheet hears them and the popover closes. */}
      {open && <div className="fixed inset-0 z-40" />}
      <Tooltip text={pickerTexts.select}>
        <Popover.Trigger
          disabled={running}
          aria-describedby={blockedReason ? badgeId : undefined}
          className="relative flex h-8 min-w-0 items-center gap-1.5 rounded-lg px-2 text-[13px] transition-colors duration-100 hover:bg-hover disabled:pointer-events-none disabled:opacity-45"
        >
          <span className="sr-only">{label.join('')}</span>
          <span aria-hidden className="truncate font-medium">
            {name ?? (loaded ? pickerTexts.noModel : '…')}
          </span>
          {level && (
            <span aria-hidden className="shrink-100 truncate text-soft">
              {level}
            </span>
          )}
          {blockedReason && (
            <span
              id={badgeId}
              aria-hidden
              className="truncate rounded bg-danger-wash px-1.5 text-[11px] text-danger"
            >
              {pickerTexts.unavailable}
            </span>
          )}
          <ChevronDown size={14} aria-hidden className="shrink-0 text-soft" />
        </Popover.Trigger>
      </Tooltip>
      <Popover.Portal>
        <Popover.Content
          aria-label={pickerTexts.select}
          side="top"
          align="end"
          sideOffset={6}
          collisionPadding={8}
          onKeyDown={moveAmongEntries}
          className="z-50 flex max-h-(--radix-popover-content-available-height) w-80 animate-rise flex-col overflow-hidden rounded-xl border border-line bg-surface shadow-lift outline-none"
        >
          {blockedReason && (
            <p className="bg-danger-wash px-3.5 py-2 text-[13px] text-danger">
              {pickerTexts.blocked(blockedReason)}
            </p>
          )}
          <PickerViews levels={levels} onChosen={() => setOpen(false)} />
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  )
}
