/*
 * Holds what the shell itself shows: theme, open dialogs, the running app's address and the
 * element picker. Plain setters replace a single field, while the runtime actions keep several
 * fields in step or wait for the host's answer before they store it. Of all this, only the theme
 * is also written to storage; the rest starts anew with the page.
 */
import { create } from 'zustand'
import type {
  AppRuntimeStatus,
  RuntimeSetupStatus,
  SourceChange,
} from '../../host/core/records/runtime-records.ts'
import { shellApi } from '../bridge/bridge.ts'
import { unwrapResult } from '../bridge/call-results.ts'
import type { PickedElement } from '../preview/picked-element.ts'
import { storedThemeMode, storeThemeMode, type ThemeMode } from './theme-mode.ts'

export type SettingsTab =
  'model-providers' | 'connections' | 'appearance' | 'runtime' | 'shapes' | 'updates' | 'danger'

interface ShellUi {
  theme: ThemeMode
  zen: boolean
  bugReportOpen: boolean
  /**
   * Stays after the dialog closes, and opening the dialog without an issue leaves it as it was.
   */
  bugReportIssue?: string
  sidebarOpen: boolean
  settingsOpen: boolean
  settingsTab: SettingsTab
  designChooserOpen: boolean
  commandOpen: boolean
  iframeUrl: string
  /**
   * Goes up by one with each `refreshFrame`, so that a reload shows as a change even when the
   * address is the same.
   */
  iframeRevision: number
  /** The assistant's latest change that the app's page may have missed. */
  sourceChange: SourceChange | null
  runtimeStatus: AppRuntimeStatus
  runtimeSetupStatus: RuntimeSetupStatus
  /**
   * True from the start of `prepareRuntime` until it ends, whether it succeeds or fails.
   */
  runtimeSetupBusy: boolean
  elementPickerActive: boolean
  pendingPickedElement: PickedElement | null

  openBugReport(issue?: string): void
  setBugReportOpen(open: boolean): void
  setTheme(theme: ThemeMode): void
  setZen(zen: boolean): void
  setSidebarOpen(open: boolean): void
  toggleSidebar(): void
  openSettings(tab?: SettingsTab): void
  setSettingsOpen(open: boolean): void
  setSettingsTab(tab: SettingsTab): void
  openDesignChooser(): void
  setDesignChooserOpen(open: boolean): void
  setCommandOpen(open: boolean): void
  toggleCommand(): void
  setRuntimeStatus(status: AppRuntimeStatus): void
  refreshRuntimeSetup(): Promise<void>
  prepareRuntime(): Promise<void>
  setRuntimeSetupStatus(status: RuntimeSetupStatus): void
  refreshFrame(): Promise<void>
  followChange(change: SourceChange): void
  settleChange(change: SourceChange): void
  startElementPicker(): void
  cancelElementPicker(): void
  receivePickedElement(element: PickedElement): void
  clearPickedElement(): void
}

export const useShellUiStore = create<ShellUi>()((set) => ({
  theme: storedThemeMode(),
  zen: false,
  bugReportOpen: false,
  sidebarOpen: false,
  settingsOpen: false,
  settingsTab: 'model-providers',
  designChooserOpen: false,
  commandOpen: false,
  iframeUrl: '',
  iframeRevision: 0,
  sourceChange: null,
  runtimeStatus: { state: 'starting', url: null, error: null, phase: null },
  runtimeSetupStatus: { state: 'ready', executionAllowed: true, error: null },
  runtimeSetupBusy: false,
  elementPickerActive: false,
  pendingPickedElement: null,

  openBugReport: (issue) =>
    set(issue === undefined ? { bugReportOpen: true } : { bugReportOpen: true, bugReportIssue: issue }),
  setBugReportOpen: (bugReportOpen) => set({ bugReportOpen }),
  // A failure to store is swallowed by `storeThemeMode`, so the mode changes on screen in any
  // case.
  setTheme(theme) {
    storeThemeMode(theme)
    set({ theme })
  },
  setZen: (zen) => set({ zen }),
  setSidebarOpen: (sidebarOpen) => set({ sidebarOpen }),
  toggleSidebar: () => set((state) => ({ sidebarOpen: !state.sidebarOpen })),
  // Without a tab the settings open where they were last: after “updates”, a plain call shows
  // “updates” again.
  openSettings: (tab) => set((state) => ({ settingsOpen: true, settingsTab: tab ?? state.settingsTab })),
  setSettingsOpen: (settingsOpen) => set({ settingsOpen }),
  setSettingsTab: (settingsTab) => set({ settingsTab }),
  openDesignChooser: () => set({ designChooserOpen: true }),
  setDesignChooserOpen: (designChooserOpen) => set({ designChooserOpen }),
  setCommandOpen: (commandOpen) => set({ commandOpen }),
  toggleCommand: () => set((state) => ({ commandOpen: !state.commandOpen })),

  // The frame has an address only while the app is live and its url is known. Any other status,
  // even a live one without a url, empties it.
  setRuntimeStatus(runtimeStatus) {
    if (runtimeStatus.state === 'live' && runtimeStatus.url)
      set({ runtimeStatus, iframeUrl: runtimeStatus.url })
    // Without a running app nothing can be pointed at, and what was picked may be gone.
    else set({ runtimeStatus, iframeUrl: '', elementPickerActive: false, pendingPickedElement: null })
  },
  // The old status stays until the answer is in, and also when the call throws.
  async refreshRuntimeSetup() {
    set({ runtimeSetupStatus: unwrapResult(await shellApi().runtimeSetupStatus()) })
  },
  // The `finally` ends the busy state after a failure as well; the error still goes on to the
  // caller, and the earlier setup status remains.
  async prepareRuntime() {
    set({ runtimeSetupBusy: true })
    try {
      set({ runtimeSetupStatus: unwrapResult(await shellApi().runtimeSetupPrepare()) })
    } finally {
      set({ runtimeSetupBusy: false })
    }
  },
  setRuntimeSetupStatus: (runtimeSetupStatus) => set({ runtimeSetupStatus }),
  async refreshFrame() {
    // Before the answer: the app may come up meanwhile, and would be loaded twice.
    set((state) => ({ iframeRevision: state.iframeRevision + 1 }))
    // If this call throws, the old address stays although the revision has already gone up.
    set({ iframeUrl: unwrapResult(await shellApi().workspaceUrl()) })
  },
  followChange: (sourceChange) => set({ sourceChange }),
  // Compares the object itself, not its contents. If change B arrives while A is being dealt with,
  // settling A leaves B in place; only the change still held is cleared. Callers must therefore
  // pass the very object they were given.
  settleChange: (change) =>
    set(({ sourceChange }) => (sourceChange === change ? { sourceChange: null } : {})),

  // Starting or cancelling leaves an element picked earlier alone. Receiving one replaces it and
  // ends the picking, since one pick is one element.
  startElementPicker: () => set({ elementPickerActive: true }),
  cancelElementPicker: () => set({ elementPickerActive: false }),
  receivePickedElement: (element) => set({ elementPickerActive: false, pendingPickedElement: element }),
  clearPickedElement: () => set({ elementPickerActive: false, pendingPickedElement: null }),
}))
