/*
 * Draws a centred greeting for a chat: a moving figure, a title, a line of text and at most one
 * kind of action below. The model store decides first: without a model, the action is a button to
 * the provider settings. With one, a blank app gets suggestions, which a click sends through the
 * chat store, and an app in another state gets the text alone.
 */
import type { ReactNode } from 'react'
import type { WorkspaceRecord } from '../../../host/core/records/app-records.ts'
import { Button } from '../../controls/button.tsx'
import { useModelStore } from '../../models/model-store.ts'
import { MorphLoader } from '../../morph/morph-loader.tsx'
import { useShellUiStore } from '../../ui-state/shell-ui-store.ts'
import { useChatStore } from '../chat-store.ts'
import { emptyTexts } from '../texts.ts'

function SuggestionRow({ children }: { children: ReactNode }) {
  return <div className="mt-4 flex flex-wrap justify-center gap-2">{children}</div>
}

/**
 * The browser counts clicks in detail: 1 for a single click, 2 for the second of a double click,
 * and 0 when a key presses the button, so the keyboard passes the check too.
 */
function SuggestionPill({ suggestion, onClick }: { suggestion: string; onClick(suggestion: string): void }) {
  return (
    <button
      type="button"
      // The second click of a double click would ask for the same once more.
      onClick={({ detail }) => detail < 2 && onClick(suggestion)}
      className="rounded-2xl border border-line px-3.5 py-1.25 text-[13px] transition-colors duration-100 hover:bg-surface"
    >
      {suggestion}
    </button>
  )
}

export function EmptyChatState({ sourceState }: { sourceState?: WorkspaceRecord['sourceState'] }) {
  // While the host is still looking for models, nobody is told to connect one.
  const hasModel = useModelStore(({ loaded, models }) => !loaded || models.length > 0)
  // An absent sourceState counts as not blank, so it gets the 'shaped' text and no suggestions.
  const blank = sourceState === 'blank'
  const { title, line } = emptyTexts[hasModel ? (blank ? 'blank' : 'shaped') : 'noModel']
  return (
    <div className="m-auto flex max-w-104 animate-enter flex-col items-center gap-1 px-4 pb-6 text-center">
      <MorphLoader className="size-[clamp(150px,34vh,200px)] shrink-0 short:-mt-8 short:-mb-5" />
      <h2 className="text-lg">{title}</h2>
      <p className="text-balance text-soft">{line}</p>
      {hasModel && blank && (
        <SuggestionRow>
          {emptyTexts.suggestions.map((suggestion) => (
            <SuggestionPill key={suggestion} suggestion={suggestion} onClick={useChatStore.getState().send} />
          ))}
        </SuggestionRow>
      )}
      {!hasModel && (
        <Button className="mt-4" onClick={() => useShellUiStore.getState().openSettings('model-providers')}>
          {emptyTexts.openProviders}
        </Button>
      )}
    </div>
  )
}
