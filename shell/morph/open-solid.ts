/**
 * Shows the solid on the canvas, or says that it cannot. The 3D renderer is half of the page's code and is
 * evaluated here, once the page has nothing better to do. Drawn without a graphics card the solid would keep
 * the processor busy for as long as it is there, so that counts as no 3D.
 */
export function openSolid(canvas: HTMLCanvasElement, unavailable: () => void): () => void {
  const context = canvas.getContext('webgl2', { antialias: true, failIfMajorPerformanceCaveat: true })
  if (!context) {
    unavailable()
    return () => {}
  }
  let stop: (() => void) | undefined
  const idle = requestIdleCallback(async () => {
    try {
      const { showSolid } = await import('./solid.ts')
      if (canvas.isConnected) stop = showSolid(canvas, context)
    } catch {
      unavailable()
    }
  })
  return () => {
    cancelIdleCallback(idle)
    stop?.()
  }
}
