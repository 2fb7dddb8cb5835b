/*
 * Shows one member's device as a list row, with a menu to rename it, send it the app again or
 * remove it. MemberRow holds the only switch: while renaming, the form replaces the status, the
 * title and the menu, and it gives the row back through onDone. The changes themselves run in the
 * share actions, which also supply the text shown while one of them is under way for this device.
 */
import { Ellipsis } from 'lucide-react'
import { DropdownMenu as Menu } from 'radix-ui'
import { useState } from 'react'
import type { SharingMember } from '../../host/core/records/sharing-records.ts'
import { Button, buttonClass } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { isComposing } from '../controls/composing.ts'
import { DoingLine } from '../controls/doing-line.tsx'
import { afterPaint, menuClass, menuItemClass } from '../controls/menu.ts'
import { StatusDot } from '../controls/status-dot.tsx'
import { TextField } from '../controls/text-field.tsx'
import { DEVICE_NAME_LIMIT, type ShareActions } from './share-actions.ts'
import { memberWording } from './sharing-wording.ts'
import { deviceTexts } from './texts.ts'

type MemberProps = { member: SharingMember; actions: ShareActions }

/**
 * Saves on submit; Cancel and Escape both leave through onDone without calling rename, so the
 * typed name is lost.
 */
function RenameForm({ member, actions, onDone }: MemberProps & { onDone(): void }) {
  // Read once when the form is mounted. A refresh that brings a new member object therefore
  // doesn't overwrite what is being typed, and the next renaming starts from the current name
  // again. A device without a name starts with an empty field.
  const [name, setName] = useState(member.deviceName ?? '')
  return (
    <form
      className="flex flex-1 items-center gap-2"
      onSubmit={async (event) => {
        event.preventDefault()
        // rename gives true only when both the call and the refresh after it went through.
        // Otherwise the form stays open with the typed name, so it can be sent again.
        if (await actions.rename(member.deviceId, name)) onDone()
      }}
      onKeyDown={(event) => {
        // During the composition of a character Escape belongs to the input method, so it must not
        // close the form and discard the name.
        if (event.key === 'Escape' && !isComposing(event)) onDone()
      }}
    >
      <TextField
        label={deviceTexts.name}
        labelAsPlaceholder
        data-renaming
        className="min-w-0 flex-1"
        autoFocus
        autoComplete="off"
        maxLength={DEVICE_NAME_LIMIT}
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <Button type="submit" disabled={actions.busy}>
        {deviceTexts.save}
      </Button>
      <Button variant="ghost" onClick={onDone}>
        {deviceTexts.cancel}
      </Button>
    </form>
  )
}

/**
 * An owner's device can only be renamed; sending again and removing are offered for the other
 * roles. The trigger is disabled while any share action runs, not just one for this member.
 * Removal asks for confirmation inside actions.remove, so the menu item itself needs no question.
 */
function MemberMenu({ member, actions, title, onRename }: MemberProps & { title: string; onRename(): void }) {
  return (
    <Menu.Root>
      <Menu.Trigger
        aria-label={deviceTexts.more(title)}
        disabled={actions.busy}
        className={buttonClass({ variant: 'ghost', size: 'icon-sm' }, 'text-soft')}
      >
        <Ellipsis size={16} aria-hidden />
      </Menu.Trigger>
      <Menu.Portal>
        <Menu.Content align="end" sideOffset={4} collisionPadding={8} className={menuClass}>
          <Menu.Item className={menuItemClass} onSelect={() => afterPaint(onRename)}>
            {deviceTexts.rename}
          </Menu.Item>
          {member.role !== 'owner' && (
            <>
              <Menu.Item className={menuItemClass} onSelect={() => actions.resend(member.deviceId)}>
                {deviceTexts.resend}
              </Menu.Item>
              <Menu.Item
                className={classes(menuItemClass, 'text-danger')}
                onSelect={() => afterPaint(() => actions.remove(member.deviceId))}
              >
                {deviceTexts.remove}
              </Menu.Item>
            </>
          )}
        </Menu.Content>
      </Menu.Portal>
    </Menu.Root>
  )
}

/**
 * `manageable` decides whether the menu is there at all, and with it the only way into the rename
 * form. A long title is cut off, except for the wording of this device, which keeps its full width
 * and leaves the shortening to the text beside it.
 */
export function MemberRow({ member, actions, manageable }: MemberProps & { manageable: boolean }) {
  const [renaming, setRenaming] = useState(false)
  const { title, aside, badges } = memberWording(member)
  // Empty unless an action concerns this very device; while it has text, that text stands in place
  // of the badges.
  const doing = actions.doing(member.deviceId)
  return (
    <li className="flex min-h-15 items-center gap-3 py-2">
      {renaming ? (
        <RenameForm member={member} actions={actions} onDone={() => setRenaming(false)} />
      ) : (
        <>
          <StatusDot tone={member.online ? 'ok' : 'default'} />
          <div className="min-w-0 flex-1">
            <p className="flex items-baseline gap-2">
              <span
                className={classes('font-medium', title === deviceTexts.thisDevice ? 'shrink-0' : 'truncate')}
              >
                {title}
              </span>
              {aside && <span className="min-w-16 truncate text-xs text-soft">{aside}</span>}
            </p>
            {doing ? (
              <DoingLine text={doing} />
            ) : (
              <p className="text-[13px] text-soft">{badges.join(' · ')}</p>
            )}
            {member.waitingForApp && <p className="text-[13px] text-warning">{deviceTexts.waitingForApp}</p>}
          </div>
          {manageable && (
            <MemberMenu member={member} actions={actions} title={title} onRename={() => setRenaming(true)} />
          )}
        </>
      )}
    </li>
  )
}
