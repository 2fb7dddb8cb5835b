import { Spinner } from '../controls/spinner.tsx'

/** What takes a while, beside the buttons that have to wait for it. */
export function DoingLine({ text }: { text: string | null }) {
  return (
    text && (
      <p role="status" className="flex items-center gap-2 text-[13px] text-soft">
        <Spinner />
        {text}
      </p>
    )
  )
}
