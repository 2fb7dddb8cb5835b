/*
 * Turns requests for file choosers and message boxes into `zenity` arguments and its exit status
 * and output back into a path or a button's index. Both kinds of dialog go through `#show`, which
 * attaches them to the parent window if there is one. A file dialog that is given up yields null,
 * and a closed message box counts as its cancel button.
 */
import type {
  DesktopDialogs,
  FileFilter,
  MessageBoxOptions,
  OpenDialogOptions,
  SaveDialogOptions,
} from '../desktop.ts'
import type { ExternalTools } from './external-tools.ts'

/**
 * Exit status of the tool when its OK button was pressed.
 */
const CHOSEN = 0
const TEXT_WIDTH = 440

/** Dialogs of the desktop, shown by `zenity`. */
export class ZenityDialogs implements DesktopDialogs {
  #tools: ExternalTools
  #parentWindow: () => Promise<string | undefined>

  /** `parentWindow` gives the X window that dialogs belong to, when there is one. */
  constructor(tools: ExternalTools, parentWindow: () => Promise<string | undefined>) {
    this.#tools = tools
    this.#parentWindow = parentWindow
  }

  async openDialog(options: OpenDialogOptions): Promise<string | null> {
    return this.#chooseFile(options, options.choose === 'directory' ? ['--directory'] : [])
  }

  async saveDialog(options: SaveDialogOptions): Promise<string | null> {
    return this.#chooseFile(options, ['--save', '--confirm-overwrite'])
  }

  /**
   * Returns an index into `buttons`, although the tool knows only an OK button, a cancel button
   * and extra ones. With A, B and C, cancel is 2, A becomes OK and B an extra button; the output
   * `B` then gives 1.
   */
  async messageBox(options: MessageBoxOptions): Promise<number> {
    const { buttons } = options
    // Without a choice by the caller the last button cancels.
    const cancel = options.cancelButton ?? buttons.length - 1
    const others = buttons.map((_label, index) => index).filter((index) => index !== cancel)
    const parameters = [
      `--icon-name=dialog-${options.type === 'info' ? 'information' : options.type}`,
      `--title=${options.title ?? ''}`,
      `--text=${markup(options.message, options.detail)}`,
      `--width=${TEXT_WIDTH}`,
    ]
    // A lone button is the cancel button too, so every way of ending the box gives the same index
    // and the status doesn't matter.
    if (others.length === 0) {
      await this.#show(['--info', ...parameters, `--ok-label=${buttons[cancel]}`])
      return cancel
    }
    const [first, ...more] = others
    const { status, output } = await this.#show([
      '--question',
      ...parameters,
      `--ok-label=${buttons[first!]}`,
      `--cancel-label=${buttons[cancel]}`,
      ...(options.defaultButton === cancel ? ['--default-cancel'] : []),
      ...more.map((index) => `--extra-button=${buttons[index]}`),
    ])
    // The OK button carries the first label that doesn't cancel, which need not be index 0: with
    // `cancelButton` 0 it is 1.
    if (status === CHOSEN) return first!
    // zenity prints the label of an extra button, and nothing for the cancel button or a closed box.
    return more.find((index) => buttons[index] === output.trimEnd()) ?? cancel
  }

  /**
   * The message goes to the console first, so it is not lost where no screen can show a box.
   */
  async errorBox(title: string, message: string): Promise<void> {
    console.error(`${title}: ${message}`)
    const { DISPLAY, WAYLAND_DISPLAY } = this.#tools.environment
    if (!DISPLAY && !WAYLAND_DISPLAY) return
    await this.messageBox({ type: 'error', title, message, buttons: ['OK'] })
  }

  async #chooseFile(
    options: { title: string; buttonLabel?: string; defaultPath?: string; filters?: readonly FileFilter[] },
    parameters: string[],
  ): Promise<string | null> {
    // The default path and the filters are left out when absent. A filter for `json` and `txt`
    // becomes `*.json *.txt` after its name.
    const { status, output } = await this.#show([
      '--file-selection',
      ...parameters,
      `--title=${options.title}`,
      ...(options.defaultPath ? [`--filename=${options.defaultPath}`] : []),
      ...(options.filters ?? []).map(
        ({ name, extensions }) => `--file-filter=${name} | ${extensions.map((one) => `*.${one}`).join(' ')}`,
      ),
    ])
    // Only the last line break is the tool's own; a file name may hold others.
    return status === CHOSEN ? output.replace(/\n$/, '') : null
  }

  async #show(parameters: string[]) {
    // Asked for with each dialog, since the parent window may not be known at first.
    const parent = await this.#parentWindow()
    return this.#tools.run('zenity', [...parameters, ...(parent ? ['--modal', `--attach=${parent}`] : [])])
  }
}

/** The tool reads markup and backslash sequences in its texts; ours are neither. */
function markup(message: string, detail?: string): string {
  // The ampersand must come first: after `<` had become `&lt;`, replacing it would give
  // `&amp;lt;`, which shows as `&lt;`.
  const plain = (text: string) =>
    text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('\\', '\\\\')
  // The message is bold only when a detail follows, to set the two apart.
  return detail ? `<b>${plain(message)}</b>\n\n${plain(detail)}` : plain(message)
}
