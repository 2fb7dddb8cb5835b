/*
 * The box in which the person writes, with its ways in for pictures and its rules for the keyboard
 * focus. Text and pictures live in the draft store, so this component keeps only the drag
 * highlight and the reference to the text box. Drops and pastes lead to attach; Enter and the send
 * button both lead to submit, which passes the draft on to the chat store. The running flag is
 * read from that store when a key is pressed, not subscribed to here.
 */
import { type ClipboardEvent, type DragEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react'
import { classes } from '../../controls/classes.ts'
import { isComposing } from '../../controls/composing.ts'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { useChatStore } from '../chat-store.ts'
import { composerTexts } from '../texts.ts'
import { AttachmentThumbnails, PendingElement } from './attachments.tsx'
import { useDraftStore } from './draft-store.ts'
import { imageFilesFrom } from './image-files.ts'
import { ComposerToolbar } from './toolbar.tsx'

/**
 * While a drag is under way the browser tells only the types, not the files themselves, so the
 * type is what can be tested.
 */
const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files')

/** Dragged text is left to the text box. Files are taken over, or the window would open them. */
function useFileDrop(onDrop: (files: File[]) => void) {
  const [dragging, setDragging] = useState(false)
  const handlers = {
    onDragEnter: (event: DragEvent) => setDragging(carriesFiles(event)),
    onDragOver(event: DragEvent) {
      // A browser allows a drop only where dragover has been cancelled; without this, onDrop would
      // not be called for files.
      if (carriesFiles(event)) event.preventDefault()
    },
    onDragLeave(event: DragEvent) {
      // dragleave also fires when the pointer moves onto a child, such as from the border to the
      // text box. The highlight goes only when the new target lies outside.
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDragging(false)
    },
    onDrop(event: DragEvent) {
      if (!carriesFiles(event)) return
      event.preventDefault()
      setDragging(false)
      onDrop(imageFilesFrom(event.dataTransfer))
    },
  }
  return { dragging, handlers }
}

/** At once, in another conversation, and after an element was picked. */
function focusWhenWritingIsNext(box: HTMLTextAreaElement): () => void {
  box.focus()
  const stops = [
    useChatStore.subscribe(({ conversationId }, before) => {
      // The first conversation arrives by itself, while the person may be busy in a menu or a dialog.
      if (before.conversationId !== null && conversationId !== before.conversationId) box.focus()
    }),
    useShellUiStore.subscribe(({ pendingPickedElement }, before) => {
      // The picker must have been active just before the change. Removing the chip later changes
      // the element too, but does not pull the focus here.
      if (before.elementPickerActive && pendingPickedElement !== before.pendingPickedElement) box.focus()
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

export function Composer() {
  const { text, images, setText, attach, removeImage, submit } = useDraftStore()
  const { dragging, handlers } = useFileDrop(attach)
  const box = useRef<HTMLTextAreaElement>(null)
  // The ref is filled before effects run. The empty list subscribes once, and the returned
  // function ends both subscriptions when the composer goes away.
  useEffect(() => focusWhenWritingIsNext(box.current!), [])

  function send() {
    // When submit refuses, the draft is unchanged and the focus stays where it is.
    if (submit()) setTimeout(() => box.current?.focus(), 20)
  }

  function stop() {
    void useChatStore.getState().stop()
    box.current!.focus()
  }

  function sendOnEnter(event: KeyboardEvent) {
    // Shift with Enter keeps its usual new line, and an Enter that belongs to an input method's
    // composition must not send half a word.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
    const { running } = useChatStore.getState()
    // Enter makes a new line meanwhile, but in an empty box it is the second press of who has just sent.
    if (running && text !== '') return
    event.preventDefault()
    // During a run this is reached only with an empty box, where the key press is swallowed and
    // nothing is sent.
    if (!running) send()
  }

  function attachPasted(event: ClipboardEvent) {
    const files = imageFilesFrom(event.clipboardData)
    // Cells of a spreadsheet come as a picture of themselves, too.
    if (files.length === 0 || event.clipboardData.getData('text/plain') !== '') return
    // Reached only when pictures are taken over; a paste that carries plain text goes into the box
    // as usual.
    event.preventDefault()
    void attach(files)
  }

  return (
    <div className="mx-auto w-full max-w-3xl shrink-0 pb-2 pl-2">
      <div
        {...handlers}
        className={classes(
          'flex flex-col rounded-2xl border bg-surface transition-[border-color,box-shadow] duration-100',
          dragging ? 'border-focus ring-3 ring-focus/25' : 'border-line has-[textarea:focus]:border-soft/70',
        )}
      >
        <AttachmentThumbnails images={images} onRemove={removeImage} />
        <PendingElement />
        <textarea
          ref={box}
          data-focus-home
          rows={1}
          value={text}
          aria-label={composerTexts.message}
          placeholder={composerTexts.placeholder}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={sendOnEnter}
          onPaste={attachPasted}
          className="field-sizing-content max-h-50 w-full cursor-text resize-none px-4 pt-3 pb-2 text-[15px] leading-6 text-ellipsis outline-none select-text placeholder:truncate placeholder:text-sm placeholder:leading-6 placeholder:text-soft"
        />
        <ComposerToolbar onSend={send} onStop={stop} />
      </div>
    </div>
  )
}
