/*
 * Draws one conversation in the sidebar: a button that opens it, a menu to rename or delete it,
 * and, while renaming, a field laid over both. Choices go to the list store, whose refreshed items
 * bring the new state back as props; only whether the field is shown is kept here. Much of the
 * code is about the focus, which has to pass from the menu to the field and from there to the
 * button without ending the renaming too early.
 */
import { Ellipsis, PencilLine, Trash2 } from 'lucide-react'
import { DropdownMenu as Menu } from 'radix-ui'
import { memo, useEffect, useRef, useState } from 'react'
import type { ConversationInfo } from '../../../host/core/records/assistant-records.ts'
import { classes } from '../../controls/classes.ts'
import { isComposing } from '../../controls/composing.ts'
import { goHomeNext } from '../../controls/focus-home.ts'
import { afterPaint, menuClass, menuItemClass } from '../../controls/menu.ts'
import { Spinner } from '../../controls/spinner.tsx'
import { capitalized } from '../capitalized.ts'
import { useChatStore } from '../chat-store.ts'
import { conversationTexts } from '../texts.ts'
import { lastChangeOf, nameOf, relativeTimeLabel } from './conversation-list.ts'
import { useConversationListStore } from './conversation-store.ts'

const list = useConversationListStore.getState

/** Ends with the new name, or with null when the person changed their mind. */
function NameField({ name, onEnd }: { name: string; onEnd(name: string | null): void }) {
  const field = useRef<HTMLInputElement>(null)
  // A ref rather than state, because a second call to `end` can come before the next render and
  // must already see it.
  const ended = useRef(false)
  useEffect(() => field.current!.select(), [])

  function end(save: boolean) {
    // Taking the field away also makes it lose the focus.
    if (ended.current) return
    ended.current = true
    // A blank name is saved as the untitled text. Null stands for Escape and leaves the stored
    // name alone.
    onEnd(save ? field.current!.value.trim() || conversationTexts.untitled : null)
  }

  return (
    <input
      ref={field}
      data-renaming
      aria-label={conversationTexts.name}
      defaultValue={name}
      onBlur={() => end(true)}
      onKeyDown={(event) => {
        if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
        // endRenaming moves the focus to the entry's button while Enter is still being handled.
        // Without this, the same key press could go on to click that button.
        event.preventDefault()
        end(event.key === 'Enter')
      }}
      className="absolute inset-0 cursor-text rounded-lg bg-surface px-2.5 -outline-offset-2 select-text"
    />
  )
}

function Options({ onRename, onDelete }: { onRename(): void; onDelete(): void }) {
  const chosen = useRef<() => void>(null)
  // Only remembers the action. It runs in actOnChoice, after the menu has closed.
  const choose = (action: () => void) => () => {
    chosen.current = action
  }
  // The menu hands the focus back when it has closed; before that it would take it from the name's field.
  function actOnChoice() {
    if (chosen.current) afterPaint(chosen.current)
    // Forgotten after use, so that closing the menu later without a choice doesn't repeat the last
    // action.
    chosen.current = null
  }

  return (
    <Menu.Root modal={false}>
      <Menu.Trigger
        aria-label={conversationTexts.options}
        className="absolute top-1 right-1 grid size-7 place-items-center rounded-md text-soft opacity-0 -outline-offset-2 transition-opacity group-hover:opacity-100 hover:text-ink focus-visible:opacity-100 aria-expanded:opacity-100"
      >
        <Ellipsis size={16} aria-hidden />
      </Menu.Trigger>
      <Menu.Content
        align="end"
        sideOffset={4}
        collisionPadding={8}
        onCloseAutoFocus={actOnChoice}
        className={classes(menuClass, 'w-40')}
      >
        <Menu.Item className={menuItemClass} onSelect={choose(onRename)}>
          <PencilLine size={16} aria-hidden className="text-soft" />
          {conversationTexts.rename}
        </Menu.Item>
        <Menu.Item className={classes(menuItemClass, 'text-danger')} onSelect={choose(onDelete)}>
          <Trash2 size={16} aria-hidden />
          {conversationTexts.delete}
        </Menu.Item>
      </Menu.Content>
    </Menu.Root>
  )
}

/**
 * Both selectors give a boolean, so text streaming into the open chat redraws no entry: an entry
 * is drawn again when it becomes open or closed, starts or stops working, or gets a new item.
 */
export const ConversationListItem = memo(({ item }: { item: ConversationInfo }) => {
  const isOpen = useChatStore((chat) => chat.conversationId === item.id)
  const working = useChatStore((chat) => isOpen && chat.running)
  const [renaming, setRenaming] = useState(false)
  const entry = useRef<HTMLButtonElement>(null)
  const shownName = capitalized(nameOf(item))

  function choose() {
    // Comes before select, which for the conversation already open closes the sidebar straight
    // away.
    goHomeNext()
    void list().select(item.id)
  }

  function endRenaming(name: string | null) {
    if (name !== null) void list().rename(item.id, name)
    // After Enter or Escape the field still has the focus, which would be lost with it, so the
    // button takes it. After a click elsewhere the focus has already moved and stays where the
    // person put it. Focusing the button blurs the field, and `ended` keeps that from saving a
    // second time.
    if (document.activeElement?.hasAttribute('data-renaming')) entry.current!.focus()
    setRenaming(false)
  }

  function deleteAfterQuestion() {
    // `confirm` blocks the page until it is answered, so nothing is removed before the person
    // agrees.
    if (globalThis.confirm(conversationTexts.deleteQuestion(shownName))) void list().remove(item.id)
  }

  return (
    <li className="group relative">
      <button
        ref={entry}
        type="button"
        aria-current={isOpen}
        onClick={choose}
        className={classes(
          'flex h-9 w-full items-center gap-2 rounded-lg px-2.5 text-left -outline-offset-2',
          isOpen ? 'bg-hover' : 'group-hover:bg-hover/60',
        )}
      >
        <span className={classes('flex-1 truncate', isOpen && 'font-medium')}>{shownName}</span>
        <span className="flex min-w-5 shrink-0 justify-end text-xs text-soft tabular-nums transition-opacity group-hover:opacity-0 group-has-[[aria-haspopup]:is(:focus-visible,[aria-expanded=true])]:opacity-0">
          {working ? (
            <span role="img" aria-label={conversationTexts.working}>
              <Spinner size={14} />
            </span>
          ) : (
            relativeTimeLabel(lastChangeOf(item))
          )}
        </span>
      </button>
      <Options onRename={() => setRenaming(true)} onDelete={deleteAfterQuestion} />
      {renaming && <NameField name={item.name ?? ''} onEnd={endRenaming} />}
    </li>
  )
})
