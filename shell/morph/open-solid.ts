/** Drawn by the processor the solid would keep it busy for as long as it is there: that counts as no 3D. */
function drawnByProcessor(context: WebGL2RenderingContext): boolean {
  const names = context.getExtension('WEBGL_debug_renderer_info')
  const renderer = names && context.getParameter(names.UNMASKED_RENDERER_WEBGL)
  return /swiftshader|llvmpipe|softpipe|software|basic render/i.test(String(renderer))
}

/**
 * Shows the solid on the canvas where the computer can draw it with ease. The 3D renderer is half of the page's
 * code and is evaluated here, once the page has nothing better to do.
 */
export function openSolid(canvas: HTMLCanvasElement, shown: () => void): () => void {
  let stop: (() => void) | undefined
  const idle = requestIdleCallback(async () => {
    const context = canvas.getContext('webgl2', { antialias: true })
    if (!context || drawnByProcessor(context)) return
    const { showSolid } = await import('./solid.ts')
    if (!canvas.isConnected) return
    stop = showSolid(canvas, context)
    shown()
  })
  return () => {
    cancelIdleCallback(idle)
    stop?.()
  }
}
