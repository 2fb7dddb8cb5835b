/*
 * Lists the models from the model store by provider, below a search field and a provider filter.
 * The filter is local state and groupModels applies it on each render. Choosing an entry hands
 * provider and id to the store and tells the caller through onChosen. The list scrolls to the
 * current model when it first appears and again when the filter becomes empty.
 */
import { Search, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { Button } from '../controls/button.tsx'
import { groupModels, NO_FILTER } from './model-search.ts'
import { useModelStore } from './model-store.ts'
import { PickerEntry } from './picker-entry.tsx'
import { ProviderIcon } from './provider-icon.tsx'
import { providerDisplayName } from './provider-wording.ts'
import { pickerTexts, providerTexts } from './texts.ts'

/** The picker's search field, provider filter and list. */
export function ModelList({ onChosen }: { onChosen(): void }) {
  const { loaded, models, current, setModel } = useModelStore()
  const [filter, setFilter] = useState(NO_FILTER)
  const field = useRef<HTMLInputElement>(null)
  const list = useRef<HTMLDivElement>(null)
  const groups = groupModels(models, filter)
  // A plain boolean for the effect below to depend on: typing "g" and then "gp" leaves it true, so
  // the effect does not run again for each letter.
  const filtered = filter.search !== '' || filter.provider !== ''

  // Typing can start at once, and preventScroll keeps the browser from moving the page to bring
  // the field into view.
  useEffect(() => field.current?.focus({ preventScroll: true }), [])
  useEffect(() => {
    // While a filter is set the list stays where the reader has scrolled it. Emptying the filter
    // makes this false again and brings the current model back to the middle.
    if (filtered) return
    // Waits for the next frame before measuring and scrolling. The cleanup cancels that frame if
    // the list goes away or a filter is set first.
    const frame = requestAnimationFrame(() =>
      list.current?.querySelector('[aria-current=true]')?.scrollIntoView({ block: 'center' }),
    )
    return () => cancelAnimationFrame(frame)
  }, [filtered])

  // Only the given parts are replaced: { search: '' } keeps the chosen provider, while NO_FILTER
  // resets both.
  function clear(cleared: Partial<typeof filter>) {
    setFilter({ ...filter, ...cleared })
    // The button just pressed disappears once its filter is empty, so the focus would be lost if
    // it did not move back to the field.
    field.current?.focus()
  }

  // A model is known by provider and id together, and the mark in the list compares both as well.
  // An id offered by two providers is therefore marked only under the one in use.
  function choose(provider: string, id: string) {
    // Not awaited, so the caller can close the list before the store has finished the switch.
    void setModel(provider, id)
    onChosen()
  }

  return (
    <>
      <div className="flex h-10 shrink-0 items-center gap-2 border-b border-line pr-1.5 pl-3.5">
        <Search size={14} aria-hidden className="shrink-0 text-soft" />
        <input
          ref={field}
          aria-label={pickerTexts.search}
          placeholder={pickerTexts.searchPlaceholder}
          value={filter.search}
          onChange={({ target }) => setFilter({ ...filter, search: target.value })}
          className="h-full min-w-0 flex-1 outline-none placeholder:text-soft"
        />
        {filter.search !== '' && (
          <Button
            variant="ghost"
            size="icon-sm"
            aria-label={pickerTexts.clearSearch}
            onClick={() => clear({ search: '' })}
          >
            <X size={14} aria-hidden />
          </Button>
        )}
      </div>
      <select
        aria-label={pickerTexts.filter}
        value={filter.provider}
        onChange={({ target }) => setFilter({ ...filter, provider: target.value })}
        className="mx-1.5 mt-1.5 h-8 shrink-0 rounded-md border border-line bg-surface px-1.5 text-[13px]"
      >
        <option value="">{pickerTexts.allProviders}</option>
        {groupModels(models, NO_FILTER).map(([provider]) => (
          <option key={provider} value={provider}>
            {providerDisplayName(provider)}
          </option>
        ))}
      </select>
      <div ref={list} className="h-64 min-h-0 overflow-y-auto px-1.5 pb-1.5">
        {groups.map(([provider, members]) => (
          <section key={provider} aria-label={providerDisplayName(provider)}>
            <p className="sticky top-0 flex items-center gap-2 bg-surface px-2 pt-2 pb-1 text-[11px] font-medium tracking-wide text-soft uppercase">
              <ProviderIcon provider={provider} size={14} />
              {providerDisplayName(provider)}
            </p>
            {members.map(({ id, name }) => (
              <PickerEntry
                key={id}
                marked={current?.provider === provider && current.id === id}
                onClick={() => choose(provider, id)}
              >
                <span className="block truncate">{name || id}</span>
                {name && name !== id && <span className="block truncate text-xs text-soft">{id}</span>}
              </PickerEntry>
            ))}
          </section>
        ))}
        {groups.length === 0 && (
          <div className="flex h-full flex-col items-center justify-center gap-2 px-4 text-center text-soft">
            <p>
              {models.length > 0
                ? pickerTexts.noMatch
                : loaded
                  ? pickerTexts.noModels
                  : providerTexts.loading}
            </p>
            {models.length > 0 && (
              <Button variant="outline" size="sm" onClick={() => clear(NO_FILTER)}>
                {pickerTexts.clearFilters}
              </Button>
            )}
          </div>
        )}
      </div>
    </>
  )
}
