/*
 * Renders the solid with three.js on a canvas and WebGL context that the caller supplies. `begin`
 * starts the loop in which `move` turns the solid and writes its next form, or draws one still
 * sphere for people who prefer reduced motion; `dress` picks the colours from the page's theme.
 * The returned function ends the loop, the observers and the renderer together.
 */
import {
  AmbientLight,
  BoxGeometry,
  DirectionalLight,
  Mesh,
  MeshStandardMaterial,
  PerspectiveCamera,
  PointLight,
  Scene,
  WebGLRenderer,
} from 'three'
import { morphShapes, SEGMENTS, START_TILT, START_TURN, TURNING_SPEED } from './shapes.ts'

const lightPage = { color: 0x1f2937, metalness: 0.28, roughness: 0.52 }
const darkPage = { color: 0xe5e7eb, metalness: 0.32, roughness: 0.52 }

function lights() {
  const place = <L extends DirectionalLight | PointLight>(light: L, x: number, y: number, z: number): L => {
    light.position.set(x, y, z)
    return light
  }
  return [
    new AmbientLight(0xffffff, 0.4),
    place(new DirectionalLight(0xffffff, 1.4), 5, 8, 5),
    place(new DirectionalLight(0x555577, 0.35), -3, -2, -5),
    place(new DirectionalLight(0xffffff, 0.5), -5, 0, 5),
    place(new PointLight(0xffffff, 0.6, 20), 0, 4, 3),
  ]
}

/** Draws the turning solid until the returned function is called. */
export function showSolid(canvas: HTMLCanvasElement, context: WebGL2RenderingContext): () => void {
  const renderer = new WebGLRenderer({ canvas, context })
  renderer.setPixelRatio(Math.min(2, Math.max(1, devicePixelRatio)))
  const camera = new PerspectiveCamera(45)
  camera.position.z = 5.2

  const box = new BoxGeometry(2, 2, 2, SEGMENTS, SEGMENTS, SEGMENTS)
  const positions = box.attributes.position!
  const surface = positions.array as Float32Array
  const shapes = morphShapes(surface.slice())
  const material = new MeshStandardMaterial({ flatShading: true })
  const solid = new Mesh(box, material)
  // The points move in every frame, while three.js computes the bounds that it culls by only once.
  solid.frustumCulled = false
  const scene = new Scene().add(solid, ...lights())

  const started = performance.now()
  let last = started
  let frame = 0

  const draw = () => renderer.render(scene, camera)

  function move(now: number) {
    // The step is capped at 0.1 s, so after a long pause between frames the solid turns by at most
    // 0.025 radians instead of jumping. The form follows the whole time since the start and isn't
    // capped.
    solid.rotation.y += Math.min(0.1, (now - last) / 1000) * TURNING_SPEED
    last = now
    shapes.write(surface, (now - started) / 1000)
    positions.needsUpdate = true
    draw()
    frame = requestAnimationFrame(move)
  }

  const reducedMotion = matchMedia('(prefers-reduced-motion: reduce)')
  function begin() {
    // This also runs when the motion preference changes, so a pending frame is dropped first;
    // otherwise two loops could run side by side.
    cancelAnimationFrame(frame)
    solid.rotation.set(START_TILT, START_TURN, 0)
    if (reducedMotion.matches) {
      shapes.writeStill(surface)
      positions.needsUpdate = true
      draw()
    } else {
      last = performance.now()
      frame = requestAnimationFrame(move)
    }
  }

  function dress() {
    material.setValues(document.documentElement.classList.contains('dark') ? darkPage : lightPage)
    // With reduced motion no loop runs that would show the new colours.
    draw()
  }

  const sizes = new ResizeObserver(([entry]) => {
    const { width, height } = entry!.contentRect
    renderer.setSize(width, height, false)
    // An empty parent gives 0 / 0, which is NaN, and the 1 takes its place.
    camera.aspect = width / height || 1
    camera.updateProjectionMatrix()
    draw()
  })
  const theme = new MutationObserver(dress)

  sizes.observe(canvas.parentElement!)
  theme.observe(document.documentElement, { attributeFilter: ['class'] })
  reducedMotion.addEventListener('change', begin)
  dress()
  begin()

  return () => {
    cancelAnimationFrame(frame)
    sizes.disconnect()
    theme.disconnect()
    reducedMotion.removeEventListener('change', begin)
    box.dispose()
    material.dispose()
    renderer.dispose()
    // Gives the context back at once instead of leaving it to garbage collection.
    renderer.forceContextLoss()
  }
}
