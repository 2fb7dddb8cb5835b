/*
 * Supplies the shared parts of a connection row. useRowAction passes a host call through the
 * connections store's `change` inside an async action, and reports back whether it worked. Its
 * busy flag goes to the row's buttons, which then lock and show a spinner. StateLine and
 * DocumentationLink just display what they are given.
 */
import { ExternalLink, type LucideIcon } from 'lucide-react'
import type { ComponentProps } from 'react'
import type { IpcResult } from '../../host/core/ipc/ipc-result.ts'
import { createAsyncAction } from '../bridge/async-action.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { Spinner } from '../controls/spinner.tsx'
import { StatusDot } from '../controls/status-dot.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import type { StatusLine } from './connection-wording.ts'
import { useConnectionsStore } from './connections-store.ts'
import { detailTexts } from './texts.ts'

export const FIELD_CLASS =
  'h-8 min-w-0 rounded-lg border border-line bg-surface px-2.5 text-[13px] disabled:bg-canvas disabled:text-soft'

/** The one busy state that all controls of a row share. */
export function useRowAction() {
  // The store is made once per mounted component, so a call in one row leaves the other rows
  // usable. Call the hook in the row and pass the result down: a second call in a child would have
  // a busy flag of its own.
  const { busy, run } = useOwnStore(createAsyncAction)
  const change = useConnectionsStore((store) => store.change)
  /** Whether the call succeeded. A failure has had its toast. */
  const act = async <T,>(call: () => Promise<IpcResult<T>>) => (await run(() => change(call))) !== null
  return { busy, act }
}

export type RowAction = ReturnType<typeof useRowAction>

type RowButtonProps = ComponentProps<typeof Button> & { busy: boolean; Icon?: LucideIcon }

export function RowButton({ busy, Icon, disabled, children, ...props }: RowButtonProps) {
  // `disabled` is taken out of the props and joined with `busy`, so a caller's disabled={false}
  // can't unlock the button during a call. The other props are spread last and can replace the
  // small size.
  return (
    <Button size="sm" aria-busy={busy} disabled={busy || disabled} {...props}>
      {busy ? <Spinner size={14} /> : Icon && <Icon size={14} aria-hidden />}
      {children}
    </Button>
  )
}

export function StateLine({ line, className }: { line: StatusLine; className?: string | false }) {
  return (
    <p className={classes('flex items-center gap-2 text-[13px]', className)}>
      <StatusDot tone={line.tone} />
      {line.text}
    </p>
  )
}

export function DocumentationLink({ url }: { url: string | null }) {
  // With null or an empty address no link is drawn, so callers needn't check first.
  return url ? (
    <a
      href={url}
      title={url}
      target="_blank"
      rel="noreferrer"
      className="flex w-fit items-center gap-1.5 rounded-sm text-[13px] underline underline-offset-4"
    >
      {detailTexts.documentation}
      <ExternalLink size={13} aria-hidden />
    </a>
  ) : null
}
