/*
 * Builds the questions and choosers that services put to the person through the desktop's dialogs.
 * Choosers for saving go through one shared helper that also checks the folder, while those for
 * opening go straight to the desktop. The confirmations reduce the index of the pressed button to
 * yes or no. No state is kept between calls.
 */
import { access, constants } from 'node:fs/promises'
import { dirname, extname, join } from 'node:path'
import type { Desktop, SaveDialogOptions } from '../../platform/desktop/desktop.ts'
import { userError } from '../core/coded-error.ts'

const RECOVERY_FILES = [{ name: 'Quorlin Recovery', extensions: ['quorlin-recovery'] }]
const JSON_FILES = [{ name: 'JSON', extensions: ['json'] }]

/**
 * Derived from the factory, so a changed or added method changes this type with it.
 */
export type NativeDialogs = ReturnType<typeof createNativeDialogs>

/** The questions that services ask outside the page. A cancelled chooser answers null, a cancelled question false. */
export function createNativeDialogs({ dialogs, application }: Pick<Desktop, 'dialogs' | 'application'>) {
  /** The system's chooser also takes a folder in which the person may save nothing, such as one of a read-only disk. */
  async function choosePlace(options: SaveDialogOptions): Promise<string | null> {
    const path = await dialogs.saveDialog(options)
    // A cancelled dialog has no folder to check, and must not end as an error.
    if (path === null) return null
    // Checks the folder and not the file, which need not exist yet. The answer holds only for this
    // moment, so the later write can still fail and its caller must handle that.
    await access(dirname(path), constants.W_OK).catch((cause) => {
      const message = 'Files can’t be saved in that folder. Choose another one.'
      throw userError('FOLDER_NOT_WRITABLE', message, { cause })
    })
    return path
  }

  return {
    // The parameter hides the imported access function inside this method. It only changes the
    // title; the chosen folder isn't checked here.
    async chooseFolder(access: 'read' | 'write'): Promise<{ path: string; bookmark: string | null } | null> {
      const path = await dialogs.openDialog({
        choose: 'directory',
        title: `Allow an app folder to be ${access === 'write' ? 'changed' : 'read'}`,
        buttonLabel: 'Choose folder',
      })
      // The bookmark is null for every folder chosen here, so callers can't count on one.
      return path === null ? null : { path, bookmark: null }
    },

    // Only the first eight characters of the id go into the name: 0123456789 gives
    // quorlin-recovery-01234567.quorlin-recovery.
    chooseRecoveryExport: (id: string): Promise<string | null> =>
      choosePlace({
        title: 'Export Recovery archive',
        defaultPath: `quorlin-recovery-${id.slice(0, 8)}.quorlin-recovery`,
        filters: RECOVERY_FILES,
      }),

    // Skips the shared helper, since an archive that is only read may lie in a folder without
    // write access.
    chooseRecoveryImport: (): Promise<string | null> =>
      dialogs.openDialog({
        choose: 'file',
        title: 'Import Recovery archive',
        buttonLabel: 'Import',
        filters: RECOVERY_FILES,
      }),

    chooseFileCopy(name: string): Promise<string | null> {
      // For plan.pdf this gives pdf and the filter "PDF file". README gives an empty string, and
      // then no filter is offered, as there would be no extension to name.
      const extension = extname(name).slice(1)
      return choosePlace({
        title: 'Save a copy',
        defaultPath: join(application.paths.downloads, name),
        filters: extension ? [{ name: `${extension.toUpperCase()} file`, extensions: [extension] }] : [],
      })
    },

    // Colons and dots in the ISO time become hyphens, because Windows doesn't allow colons in file
    // names: 10:20:30.456Z ends up as 10-20-30-456Z.
    chooseDiagnosticsExport: (): Promise<string | null> =>
      choosePlace({
        title: 'Export support diagnostics',
        defaultPath: `quorlin-diagnostics-${new Date().toISOString().replace(/[:.]/g, '-')}.json`,
        filters: JSON_FILES,
      }),

    chooseSupportFile: (): Promise<string | null> =>
      choosePlace({
        title: 'Save support file',
        defaultPath: 'quorlin-support.json',
        filters: JSON_FILES,
      }),

    // Replaces existing data, so Cancel is both the default and the cancel button, and a hasty
    // confirmation changes nothing. The shared flag changes the wording only; the answer means the
    // same in both cases.
    async confirmRecoveryRestore({ shared }: { shared: boolean }): Promise<boolean> {
      const chosen = await dialogs.messageBox({
        type: 'warning',
        title: shared ? 'Restore for everyone?' : 'Restore this app?',
        message: shared
          ? 'Replace shared app data for every member'
          : 'Replace the app with this Recovery point',
        detail:
          'Quorlin creates a safety point first. Conversations and current folder/account permissions stay unchanged.',
        buttons: [shared ? 'Restore for everyone' : 'Restore', 'Cancel'],
        defaultButton: 1,
        cancelButton: 1,
      })
      // Compares with the button's index, so the confirming button must stay first in the list.
      return chosen === 0
    },

    // Here the confirming button is the default, unlike in the restore question: a copy leaves the
    // original app as it is.
    async confirmRecoveryPrivateCopy(): Promise<boolean> {
      const chosen = await dialogs.messageBox({
        type: 'question',
        title: 'Open as a private copy?',
        message: 'Create a separate local app from this Recovery point',
        detail:
          'The copy receives new workspace identities and will not change or rejoin the original shared app.',
        buttons: ['Open private copy', 'Cancel'],
        defaultButton: 0,
        cancelButton: 1,
      })
      return chosen === 0
    },
  }
}
