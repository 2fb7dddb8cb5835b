/*
 * Draws the title bar's app menu from the workspace store: the apps to open, the actions on the
 * current one, and the Trash with restore and delete. Opening and restoring call the store
 * directly, moving to the Trash and deleting for good first go through a question, and the other
 * actions only set which dialog is shown below the menu. The store's error appears next to the
 * trigger, so a failure remains readable after the menu has closed.
 */
import { Check, ChevronsUpDown, LogIn, PencilLine, Plus, RotateCcw, Trash2, Users } from 'lucide-react'
import { DropdownMenu as Menu } from 'radix-ui'
import { useState } from 'react'
import { buttonClass } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { afterPaint, menuClass, menuItemClass } from '../controls/menu.ts'
import { JoinSharedAppDialog } from '../sharing/join-dialog.tsx'
import { ShareChangesButton } from '../sharing/share-changes-button.tsx'
import { ShareAppDialog } from '../sharing/share-dialog.tsx'
import { CreateAppDialog, RenameAppDialog } from './app-form-dialogs.tsx'
import { deleteAfterQuestion, trashAfterQuestion } from './app-removal.ts'
import { switcherTexts, untitledApp } from './texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

/**
 * Shared by the two headings, the one over the apps and the one over the Trash, so that both
 * sections look alike.
 */
const headingClass = 'px-2.5 pt-2 pb-1 text-xs font-medium text-soft'
const lineClass = 'mx-2.5 my-1.5 h-px bg-line'

export function AppSwitcherMenu() {
  // Read without a selector, so each change in the store draws this component again and the lists,
  // the trigger and the error stay in step.
  const { identity, workspaces, trash, activeId, switching, error, open, restore } = useWorkspaceStore()
  // One value instead of four flags, so two dialogs can never be open together. Null means none.
  const [dialog, setDialog] = useState<'create' | 'join' | 'share' | 'rename' | null>(null)
  // Held here rather than inside the menu because the sheet behind it must exist exactly as long
  // as the menu is open.
  const [menuOpen, setMenuOpen] = useState(false)
  // `||` also catches an empty name, not just a missing identity. The result is used in the Trash
  // question and as the rename form's current name too, so all of them say what the trigger shows.
  const name = identity?.name || untitledApp
  // Closing takes the dialog out of the tree, so the next opening mounts a new one.
  const closeDialog = () => setDialog(null)

  // Renaming is hidden only when `canRename` is exactly false; an identity that leaves it
  // undefined still offers it. The two questions are wrapped in `afterPaint` because `confirm`
  // halts the page until it is answered. The rename dialog tests `activeId` once more, since the
  // app can change while the dialog is open and the form needs an id.
  return (
    <>
      {/* Clicks into the app's frame never reach this page: the sheet hears them and the menu closes. */}
      {menuOpen && <div className="fixed inset-0 z-40" />}
      <Menu.Root modal={false} open={menuOpen} onOpenChange={setMenuOpen}>
        <Menu.Trigger
          disabled={switching}
          className={buttonClass({ variant: 'ghost', size: 'sm' }, 'min-w-0 px-2 text-sm')}
        >
          <span className="truncate">{switching ? switcherTexts.switching : name}</span>
          <ChevronsUpDown size={14} aria-hidden className="shrink-0 text-soft" />
        </Menu.Trigger>
        <Menu.Content
          align="start"
          sideOffset={6}
          collisionPadding={8}
          className={classes(
            menuClass,
            'max-h-(--radix-dropdown-menu-content-available-height) w-80 overflow-y-auto',
          )}
        >
          <Menu.Label className={headingClass}>{switcherTexts.apps}</Menu.Label>
          {workspaces.map((app) => {
            // The open app keeps its place in the list but is disabled and ticked. With `activeId`
            // null no row matches and all of them can be chosen.
            const isOpen = app.localWorkspaceId === activeId
            return (
              <Menu.Item
                key={app.localWorkspaceId}
                disabled={isOpen}
                className={menuItemClass}
                onSelect={() => open(app.localWorkspaceId)}
              >
                <span className="min-w-0 flex-1 truncate">{app.name}</span>
                {isOpen && (
                  <span className="flex shrink-0 items-center gap-1 text-xs text-soft">
                    <Check size={14} aria-hidden />
                    {switcherTexts.open}
                  </span>
                )}
              </Menu.Item>
            )
          })}
          <Menu.Separator className={lineClass} />
          <Menu.Item className={menuItemClass} onSelect={() => setDialog('create')}>
            <Plus size={16} aria-hidden className="text-soft" />
            {switcherTexts.newApp}
          </Menu.Item>
          <Menu.Item className={menuItemClass} onSelect={() => setDialog('join')}>
            <LogIn size={16} aria-hidden className="text-soft" />
            {switcherTexts.join}
          </Menu.Item>
          <Menu.Item className={menuItemClass} onSelect={() => setDialog('share')}>
            <Users size={16} aria-hidden className="text-soft" />
            {switcherTexts.share}
          </Menu.Item>
          {activeId !== null && identity?.canRename !== false && (
            <Menu.Item className={menuItemClass} onSelect={() => setDialog('rename')}>
              <PencilLine size={16} aria-hidden className="text-soft" />
              {switcherTexts.rename}
            </Menu.Item>
          )}
          {activeId !== null && (
            <Menu.Item
              className={classes(menuItemClass, 'text-danger')}
              onSelect={() => afterPaint(() => trashAfterQuestion(activeId, name))}
            >
              <Trash2 size={16} aria-hidden />
              {switcherTexts.trash}
            </Menu.Item>
          )}
          {trash.length > 0 && (
            <>
              <Menu.Separator className={lineClass} />
              <Menu.Label className={headingClass}>{switcherTexts.trashHeading}</Menu.Label>
              {trash.map((app) => (
                <div key={app.localWorkspaceId} className="flex items-center gap-0.5">
                  <Menu.Item
                    className={classes(menuItemClass, 'min-w-0 flex-1')}
                    onSelect={() => restore(app.localWorkspaceId)}
                  >
                    <RotateCcw size={16} aria-hidden className="shrink-0 text-soft" />
                    <span className="truncate">{switcherTexts.restore(app.name)}</span>
                  </Menu.Item>
                  <Menu.Item
                    aria-label={switcherTexts.deleteForGood(app.name)}
                    className={classes(menuItemClass, 'px-2 text-danger')}
                    onSelect={() => afterPaint(() => deleteAfterQuestion(app.localWorkspaceId, app.name))}
                  >
                    <Trash2 size={16} aria-hidden />
                  </Menu.Item>
                </div>
              ))}
            </>
          )}
        </Menu.Content>
      </Menu.Root>
      <ShareChangesButton />
      {error && (
        <p title={error} className="ml-1.5 min-w-2/5 flex-1 basis-0 truncate text-[13px] text-danger">
          {error}
        </p>
      )}
      {dialog === 'create' && <CreateAppDialog onClose={closeDialog} />}
      {dialog === 'join' && <JoinSharedAppDialog onClose={closeDialog} />}
      {dialog === 'share' && <ShareAppDialog onClose={closeDialog} />}
      {dialog === 'rename' && activeId !== null && (
        <RenameAppDialog id={activeId} currentName={name} onClose={closeDialog} />
      )}
    </>
  )
}
