/*
 * Shows the conversations in a sheet that slides over the chat, with a search field above the day
 * groups. The list store holds the conversations and the shell's UI store holds whether the sheet
 * is open, so other code can close it, as selecting a conversation does. The typed query lives
 * inside the sheet and passes down to the groups, which filter first and then divide what is left.
 */
import { MessagesSquare, Search, SquarePen, X } from 'lucide-react'
import { Dialog as Sheet } from 'radix-ui'
import { type RefObject, useEffect, useRef, useState } from 'react'
import { buttonClass } from '../../controls/button.tsx'
import { stayWhileRenaming } from '../../controls/dialog.tsx'
import { focusHomeAfterDialog, goHomeNext } from '../../controls/focus-home.ts'
import { IconButton } from '../../controls/icon-button.tsx'
import { closeText } from '../../root/texts.ts'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { conversationTexts, headerTexts } from '../texts.ts'
import { groupConversationsByDay, searchConversations } from './conversation-list.ts'
import { useConversationListStore } from './conversation-store.ts'
import { ConversationListItem } from './list-item.tsx'

function DayGroups({ query }: { query: string }) {
  const items = useConversationListStore((list) => list.items)
  // Filtering comes first, so a day without a match gets no heading. It also keeps the store's
  // order, which the grouping needs to make each label only once.
  const groups = groupConversationsByDay(searchConversations(items, query))
  if (groups.length === 0)
    return (
      <p role="status" className="mt-16 flex flex-col items-center gap-2 text-soft">
        <MessagesSquare size={22} strokeWidth={1.5} aria-hidden />
        {query ? conversationTexts.noMatch : conversationTexts.none}
      </p>
    )
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-2">
      {groups.map(({ label, items }) => (
        <div key={label}>
          <h3 className="px-2.5 pt-4 pb-1 text-xs font-medium tracking-normal text-soft">{label}</h3>
          <ul className="flex flex-col gap-px">
            {items.map((item) => (
              <ConversationListItem key={item.id} item={item} />
            ))}
          </ul>
        </div>
      ))}
    </div>
  )
}

/** The search ends with the sheet, or the other chats would look gone the next time. */
function SearchedChats({ search }: { search: RefObject<HTMLInputElement | null> }) {
  const [query, setQuery] = useState('')
  return (
    <>
      <div className="relative mx-2 shrink-0">
        <Search size={15} aria-hidden className="pointer-events-none absolute top-2.5 left-2.5 text-soft" />
        <input
          ref={search}
          value={query}
          aria-label={conversationTexts.search}
          placeholder={conversationTexts.search}
          onChange={(event) => setQuery(event.target.value)}
          className="h-9 w-full cursor-text rounded-lg border border-line bg-canvas pr-2.5 pl-8 outline-none select-text placeholder:text-soft focus:border-soft/70"
        />
      </div>
      <DayGroups query={query} />
    </>
  )
}

export function ConversationSidebar() {
  const open = useShellUiStore((ui) => ui.sidebarOpen)
  // Read once without subscribing, as these functions stay the same for the life of the store.
  // That also keeps `refresh` from setting off the effect below again.
  const { refresh, create } = useConversationListStore.getState()
  // Made here and handed down, because the field is drawn by SearchedChats while the sheet's
  // opening handler has to focus it.
  const search = useRef<HTMLInputElement>(null)
  // Loads the list again at each opening, since names, times and running states may have changed
  // while the sheet was closed. The earlier items stay visible until the answer comes.
  useEffect(() => {
    if (open) void refresh()
  }, [open, refresh])

  // Nothing here closes the sheet: `create` ends by selecting the new conversation, and that
  // closes it. When the host can't create one, the sheet stays open beneath the toast.
  function startChat() {
    goHomeNext()
    void create()
  }

  return (
    <Sheet.Root open={open} onOpenChange={useShellUiStore.getState().setSidebarOpen}>
      <Sheet.Portal>
        <Sheet.Overlay className="fixed inset-0 z-40 animate-appear bg-shade" />
        <Sheet.Content
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // Radix would otherwise focus the first control in the sheet, which is the button for
            // a new chat.
            event.preventDefault()
            search.current!.focus()
          }}
          onCloseAutoFocus={focusHomeAfterDialog}
          onEscapeKeyDown={stayWhileRenaming}
          className="fixed inset-y-0 left-0 z-50 flex w-70 max-w-[calc(100vw-32px)] animate-sheet flex-col border-r border-line bg-surface shadow-lift outline-none"
        >
          <div className="flex h-12 shrink-0 items-center gap-0.5 pr-2 pl-4.5">
            <Sheet.Title className="flex-1 text-[15px]">{conversationTexts.title}</Sheet.Title>
            <IconButton label={headerTexts.newChat} onClick={startChat}>
              <SquarePen size={16} aria-hidden />
            </IconButton>
            <Sheet.Close
              aria-label={closeText}
              className={buttonClass({ variant: 'ghost', size: 'icon-sm' }, 'text-soft')}
            >
              <X size={16} aria-hidden />
            </Sheet.Close>
          </div>
          <SearchedChats search={search} />
        </Sheet.Content>
      </Sheet.Portal>
    </Sheet.Root>
  )
}
