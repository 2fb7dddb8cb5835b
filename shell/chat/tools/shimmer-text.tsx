import type { CSSProperties } from 'react'

/** Text with a highlight that sweeps across it once in `duration` seconds. */
export function ShimmerText({ text, duration = 2 }: { text: string; duration?: number }) {
  const sweep = { '--spread': `${text.length * 2}px`, '--sweep': `${duration}s` } as CSSProperties
  return (
    <span className="shimmer truncate" style={sweep}>
      {text}
    </span>
  )
}
