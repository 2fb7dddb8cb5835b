/*
 * Shows the flat brand mark and swaps it for the moving solid once `openSolid` reports that it is
 * shown. Where the solid never comes, the mark stays.
 */
import { useEffect, useRef, useState } from 'react'
import { classes } from '../controls/classes.ts'
import { brandMark } from './brand-mark.ts'
import { openSolid } from './open-solid.ts'

export function BrandMark({ className }: { className?: string }) {
  return (
    <svg
      viewBox={brandMark.viewBox}
      className={classes('fill-current', className)}
      focusable="false"
      aria-hidden="true"
      data-quorlin-b02=""
    >
      <path d={brandMark.path} />
    </svg>
  )
}

/** The flat mark, until the solid that it was taken from is there to move. */
export function MorphLoader({ className }: { className?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [solid, setSolid] = useState(false)
  // The canvas is in the tree from the first render, only invisible, so the ref is set by now. The
  // function that `openSolid` returns is the effect's cleanup and stops the solid when the loader
  // goes.
  useEffect(() => openSolid(canvas.current!, () => setSolid(true)), [])

  return (
    <div aria-hidden className={classes('grid place-items-center *:[grid-area:1/1]', className)}>
      {!solid && <BrandMark className="size-20" />}
      <canvas ref={canvas} className={classes('size-full', solid ? 'animate-appear' : 'invisible')} />
    </div>
  )
}
