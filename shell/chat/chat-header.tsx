/*
 * Draws a bar with the sidebar button on the left, and the design button and a new chat on the
 * right. The design button follows the design pack store: it names the active pack, and while a
 * design is applied it is disabled, spins and says so. Clicks go straight to functions of the
 * stores, which are read here without subscribing.
 */
import { Palette, PanelLeft, SquarePen } from 'lucide-react'
import { IconButton } from '../controls/icon-button.tsx'
import { Spinner } from '../controls/spinner.tsx'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { useConversationListStore } from './conversations/conversation-store.ts'
import { headerTexts } from './texts.ts'

/**
 * The notice beside the button is hidden from screen readers, since the button's label says the
 * same words.
 */
function DesignButton() {
  const { packs, active, applying } = useDesignPackStore()
  // Undefined when no pack is active or the active one is not in the list; the texts receive it as
  // it is.
  const design = packs.find((pack) => pack.id === active?.id)?.label
  return (
    <>
      {applying && (
        <span aria-hidden className="min-w-0 truncate text-[13px] text-soft">
          {headerTexts.updatingDesign}
        </span>
      )}
      <IconButton
        label={applying ? headerTexts.updatingDesign : headerTexts.designLabel(design)}
        tooltip={applying ? headerTexts.updatingDesign : headerTexts.designTooltip(design)}
        disabled={applying}
        onClick={useShellUiStore.getState().openDesignChooser}
        // Its tooltip says why it can't be pressed, so it goes on hearing the pointer.
        className="disabled:pointer-events-auto! disabled:bg-transparent disabled:opacity-100!"
      >
        {applying ? <Spinner size={16} /> : <Palette size={16} aria-hidden />}
      </IconButton>
    </>
  )
}

/**
 * The first button's mr-auto takes up the free width, which pushes the others to the right.
 */
export function ChatHeader() {
  return (
    <div className="ml-2 flex h-12 shrink-0 items-center gap-0.5 border-b border-line">
      <IconButton
        label={headerTexts.openConversations}
        tooltip={headerTexts.conversations}
        onClick={useShellUiStore.getState().toggleSidebar}
        className="mr-auto"
      >
        <PanelLeft size={16} aria-hidden />
      </IconButton>
      <DesignButton />
      <IconButton label={headerTexts.newChat} onClick={useConversationListStore.getState().create}>
        <SquarePen size={16} aria-hidden />
      </IconButton>
    </div>
  )
}
