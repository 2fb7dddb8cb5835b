/*
 * Builds the commands that the palette offers and runs the chosen one. A fixed set covers help,
 * actions, settings and themes, and one more command is added for each known model. Most act
 * through the shell store; the others call a feature's store or the host.
 */
import { shellApi } from '../bridge/bridge.ts'
import { runInBackground } from '../bridge/call-results.ts'
import { reportTexts } from '../bug-report/texts.ts'
import { useConversationListStore } from '../chat/conversations/conversation-store.ts'
import { composerTexts, conversationTexts } from '../chat/texts.ts'
import { useModelStore } from '../models/model-store.ts'
import { deleteTexts, settingsTexts } from '../settings/texts.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { paletteTexts } from './texts.ts'

export interface Command {
  label: string
  group: string
  /** What the window calls it elsewhere, by which it is found too. */
  alias?: string
  /** Of no use while no app is shown. */
  needsApp?: true
  /**
   * Returns nothing to wait for, so commands that start asynchronous work drop or hand off their
   * promise.
   */
  run(): void
}

/**
 * This is the getter itself, not a snapshot: each ui() call reads the store when the command runs.
 */
const ui = useShellUiStore.getState
const { groups, themes } = paletteTexts

/**
 * Takes the zen state as an argument because both the label and the action of one command depend
 * on it.
 */
const shellCommands = (zen: boolean): Command[] => [
  { group: groups.help, label: reportTexts.title, run: () => ui().openBugReport() },
  {
    group: groups.action,
    label: paletteTexts.newChat,
    run: () => void useConversationListStore.getState().create(),
  },
  {
    group: groups.action,
    label: paletteTexts.point,
    alias: composerTexts.point,
    needsApp: true,
    run: () => ui().startElementPicker(),
  },
  {
    group: groups.action,
    label: paletteTexts.conversations,
    alias: conversationTexts.title,
    run: () => ui().toggleSidebar(),
  },
  {
    group: groups.action,
    label: zen ? paletteTexts.unzen : paletteTexts.zen,
    alias: paletteTexts.zenMode,
    // Asks the host for the opposite state and leaves the store's flag alone; onZenChanged sets
    // that when the host reports the change.
    run: () => runInBackground(shellApi().setZen(!zen)),
  },
  { group: groups.settings, label: paletteTexts.providers, run: () => ui().openSettings('model-providers') },
  { group: groups.settings, label: paletteTexts.connections, run: () => ui().openSettings('connections') },
  { group: groups.settings, label: paletteTexts.appControls, run: () => ui().openSettings('runtime') },
  {
    group: groups.settings,
    label: paletteTexts.recovery,
    alias: settingsTexts.recovery.label,
    // The recovery command opens the section whose id is 'shapes', so the id must not be guessed
    // from the label.
    run: () => ui().openSettings('shapes'),
  },
  { group: groups.settings, label: paletteTexts.appearance, run: () => ui().openSettings('appearance') },
  {
    group: groups.settings,
    label: paletteTexts.danger,
    alias: deleteTexts.open,
    run: () => ui().openSettings('danger'),
  },
  { group: groups.theme, label: themes.system, run: () => ui().setTheme('system') },
  { group: groups.theme, label: themes.light, run: () => ui().setTheme('light') },
  { group: groups.theme, label: themes.dark, run: () => ui().setTheme('dark') },
]

/**
 * Subscribes to the models and the zen flag, so the list is rebuilt when either changes.
 */
export function usePaletteCommands(): Command[] {
  const { models, setModel } = useModelStore()
  const zen = useShellUiStore((ui) => ui.zen)
  const modelCommands = models.map(({ provider, id }) => ({
    group: paletteTexts.modelGroup(provider),
    label: id,
    // The provider goes along with the id, since the id alone may not say whose model is meant.
    run: () => void setModel(provider, id),
  }))
  // This order also sets the order of the groups in the palette, with models last.
  return [...shellCommands(zen), ...modelCommands]
}

/** The palette closes first, so that what the command opens gets the focus. */
export function runCommand(command: Command): void {
  ui().setCommandOpen(false)
  command.run()
}
