/*
 * Lets the person choose between the system, light and dark themes. The store holds the choice: a
 * click writes the mode there, and the render that follows marks the matching button as pressed.
 */
import { Monitor, Moon, Sun } from 'lucide-react'
import { classes } from '../controls/classes.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import { appearanceTexts } from './texts.ts'

/**
 * The order here is the order on the screen. The constant types keep each mode a literal, so a
 * mode added here also needs a label in appearanceTexts.modes and has to be one that setTheme
 * takes.
 */
const THEME_OPTIONS = [
  { mode: 'system', Icon: Monitor },
  { mode: 'light', Icon: Sun },
  { mode: 'dark', Icon: Moon },
] as const

export function AppearanceSection() {
  const { theme, setTheme } = useShellUiStore()
  return (
    <section className="flex flex-col gap-2.5">
      <h3>{appearanceTexts.heading}</h3>
      <div className="flex flex-wrap items-center gap-4 rounded-xl border border-line p-4">
        <div className="min-w-40 flex-1">
          <p className="font-medium">{appearanceTexts.title}</p>
          <p className="text-soft">{appearanceTexts.text}</p>
        </div>
        <fieldset aria-label={appearanceTexts.title} className="flex gap-1 rounded-xl bg-canvas p-1">
          {THEME_OPTIONS.map(({ mode, Icon }) => {
            // The buttons show only an icon that is hidden from screen readers, so this label
            // serves as the tooltip and, worded by option(), as the accessible name.
            const label = appearanceTexts.modes[mode]
            return (
              <button
                key={mode}
                type="button"
                title={label}
                aria-label={appearanceTexts.option(label)}
                aria-pressed={theme === mode}
                onClick={() => setTheme(mode)}
                className={classes(
                  'grid h-9 w-11 place-items-center rounded-lg',
                  theme === mode ? 'bg-surface shadow-sm' : 'text-soft hover:text-ink',
                )}
              >
                <Icon size={16} aria-hidden />
              </button>
            )
          })}
        </fieldset>
      </div>
      <p className="text-[13px] text-soft">{appearanceTexts.note}</p>
    </section>
  )
}
