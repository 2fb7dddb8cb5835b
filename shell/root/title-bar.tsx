/*
 * Draws the bar at the top of the page, from the brand and the app switcher on the left to the
 * buttons on the right. It keeps no state of its own: the buttons call actions of the shell UI
 * store, and the restricted prop decides which of them are there.
 */
import { Bug, Command, Settings } from 'lucide-react'
import { AppSwitcherMenu } from '../apps/app-switcher.tsx'
import { reportTexts } from '../bug-report/texts.ts'
import { Button } from '../controls/button.tsx'
import { Tooltip } from '../controls/tooltip.tsx'
import { BrandMark } from '../morph/morph-loader.tsx'
import { isMacPlatform } from '../ui-state/platform.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { frameTexts } from './texts.ts'

/**
 * A restricted app loses the palette and settings buttons, while the switcher and the bug report
 * stay within reach. From the md width on, two equal outer columns keep the product name centred;
 * below it the name is hidden and two columns remain.
 */
export function TitleBar({ restricted = false }: { restricted?: boolean }) {
  // The actions are read once per render without subscribing, so changes in the store do not draw
  // the bar again.
  const { toggleCommand, openSettings, openBugReport } = useShellUiStore.getState()
  return (
    <header className="grid h-11 shrink-0 grid-cols-[minmax(0,1fr)_auto] items-center gap-4 px-2 md:grid-cols-[minmax(0,1fr)_auto_minmax(0,1fr)]">
      <div className="flex min-w-0 items-center gap-1">
        <BrandMark className="ml-1 size-7 shrink-0" />
        <AppSwitcherMenu />
      </div>
      <span aria-hidden className="hidden text-[13px] font-medium text-soft md:block">
        {frameTexts.product}
      </span>
      <div className="flex items-center justify-end gap-1">
        <Button variant="ghost" size="sm" className="px-2 text-soft" onClick={() => openBugReport()}>
          <Bug size={16} aria-hidden />
          <span className="text-xs">{reportTexts.title}</span>
        </Button>
        {!restricted && (
          <>
            <Tooltip text={frameTexts.palette}>
              <Button variant="ghost" size="sm" className="px-2 text-soft" onClick={toggleCommand}>
                <Command size={16} aria-hidden />
                <span className="sr-only">{frameTexts.palette} </span>
                <span className="hidden text-xs lg:inline">{isMacPlatform() ? '⌘K' : 'Ctrl+K'}</span>
              </Button>
            </Tooltip>
            <Tooltip text={frameTexts.settings}>
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label={frameTexts.settings}
                className="text-soft"
                onClick={() => openSettings()}
              >
                <Settings size={16} aria-hidden />
              </Button>
            </Tooltip>
          </>
        )}
      </div>
    </header>
  )
}
