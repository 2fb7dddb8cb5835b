/*
 * Lays out the whole window and starts what runs for as long as the page lives. AppRoot first
 * shows an empty frame while workspaces load, then chooses between an access check, the working
 * panes and a blocked screen. Zen mode and restricted access each take parts of the frame away,
 * and the stores supply the state for these choices.
 */
import { useEffect, useState } from 'react'
import { Group, Panel, Separator } from 'react-resizable-panels'
import { Toaster } from 'sonner'
import { AccessBlockedScreen } from '../apps/access-blocked-screen.tsx'
import { OnboardingDialog } from '../apps/app-form-dialogs.tsx'
import { accessTexts } from '../apps/texts.ts'
import { followWorkspaceAccess, isRestricted, useWorkspaceAccess } from '../apps/workspace-access.ts'
import { useWorkspaceStore } from '../apps/workspace-store.ts'
import { BugReportDialog } from '../bug-report/bug-report-dialog.tsx'
import { ChatPane } from '../chat/chat-pane.tsx'
import { ConversationSidebar } from '../chat/conversations/sidebar.tsx'
import { TooltipProvider } from '../controls/tooltip.tsx'
import { DesignChooserDialog } from '../designs/design-chooser-dialog.tsx'
import { PreviewPane } from '../preview/preview-pane.tsx'
import { RuntimeSetupBanner } from '../preview/runtime-setup-banner.tsx'
import { SettingsDialog } from '../settings/settings-dialog.tsx'
import { followTheme } from '../ui-state/follow-theme.ts'
import { storedPaneLayout, storePaneLayout } from '../ui-state/pane-layout.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { UpdateRestartDialog } from '../updates/update-restart-dialog.tsx'
import { subscribeUpdateEvents } from '../updates/update-store.ts'
import { CommandPalette } from './command-palette.tsx'
import { followHostEvents } from './host-events.ts'
import { followShortcuts } from './shortcuts.ts'
import { startPage } from './start-up.ts'
import { frameTexts } from './texts.ts'
import { TitleBar } from './title-bar.tsx'

function usePageLife() {
  // The empty dependency list ties this to mounting: everything starts once the root is in place
  // and stops when it goes.
  useEffect(() => {
    // The listeners are attached before startPage runs, so events that the start sets off find
    // them ready. Each call returns its own stop function.
    const stops = [
      followTheme(),
      followShortcuts(),
      subscribeUpdateEvents(),
      followHostEvents(),
      followWorkspaceAccess(),
    ]
    void startPage()
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
}

/**
 * Zen mode drops the chat and the divider, but the app panel keeps its place among the children.
 * React therefore updates the preview instead of building it anew, and only its frame and padding
 * change.
 */
function Panes({ zen }: { zen: boolean }) {
  // Passing the function itself makes React call it on the first render only. Layouts stored later
  // by dragging do not come back in as a new default.
  const [layout] = useState(storedPaneLayout)
  return (
    <Group defaultLayout={layout} onLayoutChanged={storePaneLayout} className="min-h-0 flex-1">
      {!zen && (
        <>
          <Panel id="chat" defaultSize="34%" minSize="22%" maxSize="60%">
            <ChatPane />
          </Panel>
          <Separator
            aria-label={frameTexts.divider}
            className="w-2 rounded-full transition-colors focus-visible:-outline-offset-2 hover:bg-line data-[separator=active]:bg-line"
          />
        </>
      )}
      <Panel id="app" minSize="30%" className={zen ? undefined : 'pr-2 pb-2'}>
        <PreviewPane framed={!zen} />
      </Panel>
    </Group>
  )
}

/**
 * Mounted only while zen mode is on, so the hint appears on each entry and goes after 1.8 seconds.
 * Leaving earlier clears the timer.
 */
function ZenHint() {
  const [shown, setShown] = useState(true)
  useEffect(() => {
    const end = setTimeout(() => setShown(false), 1800)
    return () => clearTimeout(end)
  }, [])
  return shown ? (
    <p className="pointer-events-none fixed inset-x-0 top-3 z-60 mx-auto w-max animate-zen-hint rounded-full bg-ink px-3.5 py-1.5 text-[13px] text-reverse shadow-lift">
      {frameTexts.zen}
    </p>
  ) : null
}

/**
 * All hooks stand above the early return, because React needs the same hooks on every render. It
 * also means that the page's listeners and start-up run while the loading frame is shown.
 */
function AppRoot() {
  usePageLife()
  const theme = useShellUiStore((ui) => ui.theme)
  const zen = useShellUiStore((ui) => ui.zen)
  const loading = useWorkspaceStore((apps) => apps.loading)
  const activeId = useWorkspaceStore((apps) => apps.activeId)
  // Three outcomes follow below: a result that is loading or null shows the checking text,
  // runtimeAllowed opens the panes, and anything else shows the blocked screen.
  const access = useWorkspaceAccess()
  if (loading) return <main aria-label={frameTexts.loading} className="h-full" />

  // Restricted access brings the title bar back even in zen mode, and removes the sidebar,
  // settings, palette and the design and onboarding dialogs. Bug reports and toasts stay
  // available.
  const restricted = isRestricted(activeId, access)
  return (
    <TooltipProvider delayDuration={300}>
      <div className="flex h-full flex-col">
        {(!zen || restricted) && <TitleBar restricted={restricted} />}
        {!restricted && <RuntimeSetupBanner />}
        <main className="flex min-h-0 flex-1">
          <h1 className="sr-only">{frameTexts.product}</h1>
          {access.loading || access.access === null ? (
            <p role="status" aria-label={accessTexts.checkingLabel} className="m-auto animate-late text-soft">
              {accessTexts.checking}
            </p>
          ) : access.access.runtimeAllowed ? (
            <>
              <Panes zen={zen} />
              {zen && <ZenHint />}
            </>
          ) : (
            <AccessBlockedScreen access={access.access} />
          )}
        </main>
      </div>
      {!restricted && (
        <>
          <ConversationSidebar />
          <SettingsDialog />
          <CommandPalette />
          <DesignChooserDialog />
          <OnboardingDialog />
        </>
      )}
      <BugReportDialog />
      <Toaster position="bottom-right" theme={theme} className="toaster" />
    </TooltipProvider>
  )
}

/**
 * The restart dialog stands beside AppRoot, not inside it, so it is also rendered while AppRoot
 * returns only its loading frame.
 */
export function ShellRoot() {
  return (
    <>
      <AppRoot />
      <UpdateRestartDialog />
    </>
  )
}
