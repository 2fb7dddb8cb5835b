/*
 * Draws the two opaque covers that can lie over the preview, a line of progress and a centred card
 * with optional buttons, both from props alone and both filling the nearest positioned ancestor.
 */
import type { ReactNode } from 'react'
import { DoingLine } from '../controls/doing-line.tsx'
import { BrandMark } from '../morph/morph-loader.tsx'

/**
 * Absolute placement needs a positioned parent. The cover scrolls by itself when a card is taller
 * than a small pane.
 */
const coverClass = 'absolute inset-0 grid place-items-center overflow-y-auto bg-surface p-6'

export function PreviewProgress({ text }: { text: string }) {
  return (
    <div className={coverClass}>
      <DoingLine text={text} className="animate-appear" />
    </div>
  )
}

export function PreviewCard(props: { title: string; text: string; alert?: boolean; children?: ReactNode }) {
  return (
    <div role={props.alert ? 'alert' : undefined} className={coverClass}>
      <div className="flex max-w-sm animate-appear flex-col items-center gap-1.5 text-center">
        <BrandMark className="mb-2 size-12 text-line" />
        <h2 className="text-lg">{props.title}</h2>
        <p className="text-soft">{props.text}</p>
        {props.children && <div className="mt-4 flex gap-2">{props.children}</div>}
      </div>
    </div>
  )
}
