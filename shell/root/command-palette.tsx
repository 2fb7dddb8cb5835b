/*
 * Shows a searchable list of commands in a dialog and runs the one chosen. Whether it is open
 * lives in the shell store, so other code can open it and runCommand can close it. The cmdk menu
 * filters and handles the keys, with a stricter score than its default.
 */
import { defaultFilter, Command as Menu } from 'cmdk'
import { Dialog, DialogTitle } from '../controls/dialog.tsx'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { runCommand, usePaletteCommands } from './commands.ts'
import { frameTexts, paletteTexts } from './texts.ts'

/** Without letters that only happen to follow each other: "gpt" would choose "SettinGs: oPen connecTions". */
const matchScore: typeof defaultFilter = (...asked) => {
  // All arguments are passed on unchanged, so keywords such as a command's alias still count
  // towards the score.
  const score = defaultFilter(...asked)
  // The menu hides an item that scores 0. A score of exactly 0.1 is kept.
  return score < 0.1 ? 0 : score
}

/**
 * Groups appear in the order in which the command list first mentions them, because Map.groupBy
 * keeps that order. The group is part of each item's value, so typing its name finds its commands,
 * and equal labels in different groups stay distinct.
 */
export function CommandPalette() {
  const open = useShellUiStore((ui) => ui.commandOpen)
  // An empty address means that no app is shown; commands that need one then stay listed but are
  // dimmed and cannot be chosen.
  const appShown = useShellUiStore((ui) => ui.iframeUrl !== '')
  const commands = usePaletteCommands()
  // Read without subscribing, as only the setter is wanted and not a render on every store change.
  const { setCommandOpen } = useShellUiStore.getState()
  return (
    <Dialog
      open={open}
      onOpenChange={setCommandOpen}
      closable={false}
      className="max-w-lg self-start mt-[12vh]"
    >
      <DialogTitle className="sr-only">{frameTexts.palette}</DialogTitle>
      <Menu label={frameTexts.palette} filter={matchScore} loop className="flex min-h-0 flex-col">
        <Menu.Input
          placeholder={paletteTexts.placeholder}
          className="h-12 border-b border-line bg-transparent px-4 text-[15px] outline-none placeholder:text-soft"
        />
        <Menu.Empty className="py-8 text-center text-soft">{paletteTexts.none}</Menu.Empty>
        <Menu.List className="max-h-[min(27rem,60vh)] overflow-y-auto p-1.5 scroll-py-1.5">
          {Map.groupBy(commands, (command) => command.group)
            .entries()
            .map(([group, members]) => (
              <Menu.Group
                key={group}
                heading={group}
                className="[[cmdk-group]:not([hidden])~&]:mt-1.5 [[cmdk-group]:not([hidden])~&]:border-t [[cmdk-group]:not([hidden])~&]:border-line **:[[cmdk-group-heading]]:px-2.5 **:[[cmdk-group-heading]]:pt-2 **:[[cmdk-group-heading]]:pb-1 **:[[cmdk-group-heading]]:text-xs **:[[cmdk-group-heading]]:font-medium **:[[cmdk-group-heading]]:text-soft"
              >
                {members.map((command) => (
                  <Menu.Item
                    key={command.label}
                    value={`${group} ${command.label}`}
                    keywords={command.alias ? [command.alias] : []}
                    disabled={command.needsApp && !appShown}
                    onSelect={() => runCommand(command)}
                    className="flex h-9 items-center justify-between rounded-md px-2.5 data-[disabled=true]:opacity-45 data-[selected=true]:bg-hover"
                  >
                    {command.label}
                    <span className="text-xs text-soft">{group}</span>
                  </Menu.Item>
                ))}
              </Menu.Group>
            ))
            .toArray()}
        </Menu.List>
      </Menu>
    </Dialog>
  )
}
