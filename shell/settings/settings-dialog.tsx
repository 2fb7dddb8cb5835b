/*
 * Shows the settings as a dialog with a list of tabs on the left and the chosen section on the
 * right. One table describes the tabs, and both sides are drawn from it. Whether the dialog is
 * open and which tab is wanted live in the shell UI store, so other parts of the page can open it
 * at a given tab. Clicks and closing write back to that store.
 */
import { Bot, History, Palette, Plug, RefreshCw, SlidersHorizontal, Trash2 } from 'lucide-react'
import { Tabs } from 'radix-ui'
import type { ComponentType } from 'react'
import { AppControlsSection } from '../app-controls/app-controls-section.tsx'
import { DeleteAppSection } from '../apps/delete-app-section.tsx'
import { ConnectionsSection } from '../connections/connections-section.tsx'
import { classes } from '../controls/classes.ts'
import { Dialog, DialogTitle } from '../controls/dialog.tsx'
import { ModelProvidersSection } from '../models/model-providers-section.tsx'
import { RecoverySection } from '../recovery/recovery-section.tsx'
import { type SettingsTab, useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { UpdatesSection } from '../updates/updates-section.tsx'
import { AppearanceSection } from './appearance-section.tsx'
import { settingsTexts } from './texts.ts'

/**
 * One row of the table. In the rows, label and description come from the spread settingsTexts
 * entry, so each such entry must have both.
 */
interface Tab {
  value: SettingsTab
  label: string
  description: string
  Icon: ComponentType<{ size: number }>
  /**
   * Rendered without props: a section gets what it needs by itself.
   */
  Section: ComponentType
  /**
   * Changes colours only: the tab's label while it is active, and the heading above the section.
   */
  danger?: boolean
}

/**
 * The order is that of the list on the left, and the first row is also the fallback for an unknown
 * tab. A value need not match the name of its texts: 'shapes' takes its words from
 * settingsTexts.recovery.
 */
const SETTINGS_TABS: Tab[] = [
  { value: 'model-providers', ...settingsTexts.providers, Icon: Bot, Section: ModelProvidersSection },
  { value: 'connections', ...settingsTexts.connections, Icon: Plug, Section: ConnectionsSection },
  { value: 'appearance', ...settingsTexts.appearance, Icon: Palette, Section: AppearanceSection },
  { value: 'runtime', ...settingsTexts.runtime, Icon: SlidersHorizontal, Section: AppControlsSection },
  { value: 'shapes', ...settingsTexts.recovery, Icon: History, Section: RecoverySection },
  { value: 'updates', ...settingsTexts.updates, Icon: RefreshCw, Section: UpdatesSection },
  { value: 'danger', ...settingsTexts.danger, Icon: Trash2, Section: DeleteAppSection, danger: true },
]

export function SettingsDialog() {
  // This and the next line each subscribe to one field, so other changes in the store do not
  // render the dialog again. The actions below are read without subscribing.
  const open = useShellUiStore((ui) => ui.settingsOpen)
  const wanted = useShellUiStore((ui) => ui.settingsTab)
  const { setSettingsOpen, setSettingsTab } = useShellUiStore.getState()
  // A wanted tab that has no row gives the first one, 'model-providers'. The tabs below use
  // shown.value, not wanted, so that the marked tab and the content agree in that case too. Only
  // the shown section is rendered, so a section loses its local state when another tab is chosen.
  // The table must keep at least one row for the fallback to exist.
  const shown = SETTINGS_TABS.find((tab) => tab.value === wanted) ?? SETTINGS_TABS[0]!
  return (
    <Dialog
      open={open}
      onOpenChange={setSettingsOpen}
      className="h-[min(700px,88vh)] max-w-[1180px] overflow-hidden"
    >
      <Tabs.Root
        orientation="vertical"
        value={shown.value}
        onValueChange={(tab) => setSettingsTab(tab as SettingsTab)}
        className="flex min-h-0 flex-1"
      >
        <aside className="flex w-60 shrink-0 flex-col gap-3 border-r border-line bg-canvas p-3">
          <DialogTitle className="px-2.5 pt-2 text-lg">{settingsTexts.title}</DialogTitle>
          <Tabs.List aria-label={settingsTexts.title} className="flex flex-col gap-0.5">
            {SETTINGS_TABS.map(({ value, label, Icon, danger }) => (
              <Tabs.Trigger
                key={value}
                value={value}
                data-tab={value}
                className={classes(
                  'flex h-9 items-center gap-2.5 rounded-lg px-2.5 text-left text-soft hover:bg-hover data-[state=active]:bg-hover data-[state=active]:font-medium',
                  danger ? 'data-[state=active]:text-danger' : 'data-[state=active]:text-ink',
                )}
              >
                <Icon size={16} />
                {label}
              </Tabs.Trigger>
            ))}
          </Tabs.List>
        </aside>
        <Tabs.Content
          value={shown.value}
          className="-outline-offset-2 min-w-0 flex-1 overflow-y-auto rounded-r-2xl px-8 py-7"
        >
          <header className="mb-7 pr-8">
            <h2 className={classes('text-xl tracking-tight', shown.danger && 'text-danger')}>
              {shown.label}
            </h2>
            <p className="mt-0.5 text-soft">{shown.description}</p>
          </header>
          <div className="max-w-3xl">
            <shown.Section />
          </div>
        </Tabs.Content>
      </Tabs.Root>
    </Dialog>
  )
}
