/*
 * The row of buttons under the text box: attach pictures, point at an element in the app, choose a
 * model, and send or stop. The buttons read their state straight from the stores; only sending and
 * stopping are passed in, because the composer ties them to the focus of its text box. The last
 * button changes its role with the running flag of the chat.
 */
import { ArrowUp, ImagePlus, MousePointerClick, Square } from 'lucide-react'
import { useRef } from 'react'
import { useWorkspaceStore } from '../../apps/workspace-store.ts'
import { IconButton } from '../../controls/icon-button.tsx'
import { ModelPicker } from '../../models/model-picker.tsx'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { useChatStore } from '../chat-store.ts'
import { composerTexts } from '../texts.ts'
import { canBeSent, useDraftStore } from './draft-store.ts'

interface Actions {
  onSend(): void
  onStop(): void
}

function AttachButton() {
  // The file input is hidden, and the visible button opens its dialog by clicking it through this
  // reference.
  const chooser = useRef<HTMLInputElement>(null)
  return (
    <>
      <input
        ref={chooser}
        type="file"
        accept="image/*"
        multiple
        hidden
        onChange={({ target }) => {
          // The files are copied into an array before the reset below empties the input's own
          // list.
          void useDraftStore.getState().attach([...(target.files ?? [])])
          // Else choosing the same file again would be no change.
          target.value = ''
        }}
      />
      <IconButton label={composerTexts.attach} onClick={() => chooser.current!.click()}>
        <ImagePlus size={16} aria-hidden />
      </IconButton>
    </>
  )
}

function PointToggle() {
  const pointing = useShellUiStore((ui) => ui.elementPickerActive)
  const appShown = useShellUiStore((ui) => ui.iframeUrl !== '')
  const running = useChatStore((chat) => chat.running)
  // Actions, not changing state, so they are read without a subscription.
  const { startElementPicker, cancelElementPicker } = useShellUiStore.getState()
  return (
    <IconButton
      label={composerTexts.point}
      tooltip={pointing ? composerTexts.stopPointing : composerTexts.point}
      variant={pointing ? 'default' : 'ghost'}
      aria-pressed={pointing}
      disabled={running || !appShown}
      onClick={pointing ? cancelElementPicker : startElementPicker}
    >
      <MousePointerClick size={16} aria-hidden />
    </IconButton>
  )
}

function SendOrStop({ onSend, onStop }: Actions) {
  const running = useChatStore((chat) => chat.running)
  const switching = useWorkspaceStore((apps) => apps.switching)
  // canBeSent serves as the selector and gives a boolean, so typing renders this button again only
  // when the answer flips. It is false while pictures are still being read.
  const ready = useDraftStore(canBeSent)
  // Running comes first: even with a finished draft the button stops the run, and sending comes
  // back when the run has ended.
  return running ? (
    <IconButton label={composerTexts.stop} variant="default" className="rounded-full!" onClick={onStop}>
      <Square size={12} aria-hidden className="fill-current" />
    </IconButton>
  ) : (
    <IconButton
      label={composerTexts.send}
      variant="default"
      className="rounded-full! disabled:opacity-20!"
      disabled={switching || !ready}
      onClick={onSend}
    >
      <ArrowUp size={16} strokeWidth={2.4} aria-hidden />
    </IconButton>
  )
}

export function ComposerToolbar(actions: Actions) {
  return (
    <div className="flex items-center gap-0.5 px-2 pb-2">
      <AttachButton />
      <PointToggle />
      <div className="mr-1 flex min-w-0 flex-1 justify-end">
        <ModelPicker />
      </div>
      <SendOrStop {...actions} />
    </div>
  )
}
