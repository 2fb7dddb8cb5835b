import { CircleAlert, MousePointerClick, X } from 'lucide-react'
import { Button } from '../controls/button.tsx'
import { Tooltip } from '../controls/tooltip.tsx'
import { ModelPicker } from '../models/model-picker.tsx'
import { MorphLoader } from '../morph/morph-loader.tsx'
import { pickedElementLabel } from '../preview/picked-element.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { useChatStore } from './chat-store.ts'
import { chatTexts } from './texts.ts'

function EmptyChat() {
  return (
    <div className="m-auto flex max-w-72 flex-col items-center gap-1 text-center">
      <MorphLoader className="mb-3 size-40" />
      <h2 className="text-lg">{chatTexts.emptyTitle}</h2>
      <p className="text-soft text-balance">{chatTexts.emptyText}</p>
    </div>
  )
}

function SelectedElement() {
  const element = useShellUiStore((ui) => ui.pendingPickedElement)
  if (!element) return null
  return (
    <p className="flex max-w-full animate-appear items-center gap-2 self-start rounded-lg bg-hover py-1 pr-1 pl-2.5 text-[13px]">
      <MousePointerClick size={14} aria-hidden className="shrink-0 text-soft" />
      <span className="truncate">
        {chatTexts.selected}
        {pickedElementLabel(element)}
      </span>
      <button
        type="button"
        aria-label={chatTexts.removeSelected}
        onClick={useShellUiStore.getState().clearPickedElement}
        className="grid size-6 shrink-0 place-items-center rounded-md text-soft hover:bg-surface hover:text-ink"
      >
        <X size={14} aria-hidden />
      </button>
    </p>
  )
}

function PointToggle() {
  const pointing = useShellUiStore((ui) => ui.elementPickerActive)
  const appShown = useShellUiStore((ui) => ui.iframeUrl !== '')
  const running = useChatStore((chat) => chat.running)
  const { startElementPicker, cancelElementPicker } = useShellUiStore.getState()
  return (
    <Tooltip text={pointing ? chatTexts.stopPointing : chatTexts.point}>
      <Button
        variant={pointing ? 'default' : 'outline'}
        aria-pressed={pointing}
        disabled={running || !appShown}
        onClick={pointing ? cancelElementPicker : startElementPicker}
      >
        <MousePointerClick size={16} aria-hidden />
        {chatTexts.point}
      </Button>
    </Tooltip>
  )
}

export function ChatPane() {
  const messages = useChatStore((chat) => chat.messages)
  return (
    <section aria-label={chatTexts.label} className="flex size-full flex-col gap-2 pb-4">
      <div className="flex min-h-0 flex-1 flex-col gap-3 overflow-y-auto p-2">
        {messages.length === 0 && <EmptyChat />}
        {messages.map((message) => (
          <p
            key={message.id}
            className="flex animate-rise gap-2.5 rounded-xl border border-danger bg-surface p-3.5 select-text cursor-text"
          >
            <CircleAlert size={18} aria-hidden className="mt-px shrink-0 text-danger" />
            {message.text}
          </p>
        ))}
      </div>
      <div className="flex shrink-0 flex-col items-start gap-2 px-2">
        <SelectedElement />
        <PointToggle />
        <ModelPicker />
      </div>
    </section>
  )
}
