/*
 * Shows the brand either as a flat SVG or as a solid drawn on a canvas. The loader starts with the
 * canvas and changes to the flat mark when openSolid calls back.
 */
import { useEffect, useRef, useState } from 'react'
import { brandMark } from '../morph/brand-mark.ts'
import { openSolid } from '../morph/open-solid.ts'
import { classes } from './controls/classes.ts'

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

export function MorphLoader({ className }: { className?: string }) {
  const canvas = useRef<HTMLCanvasElement>(null)
  const [flat, setFlat] = useState(false)

  // What openSolid returns is the effect's cleanup. Nothing sets flat back to false, so the canvas
  // returns only with a new mount.
  useEffect(() => (canvas.current ? openSolid(canvas.current, () => setFlat(true)) : undefined), [])

  return (
    <div aria-hidden className={classes('grid place-items-center overflow-hidden', className)}>
      {flat ? (
        <BrandMark className="size-20" />
      ) : (
        <canvas ref={canvas} className="size-full animate-appear" />
      )}
    </div>
  )
}
