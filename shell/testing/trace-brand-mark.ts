/*
 * Turns a subdivided box into the blob, projects its vertices as a camera would, and sends rays
 * from the middle of the projection against the triangles' edges. The farthest hits become the
 * corners of a closed SVG path, fitted into the view box. Everything depends on the values passed
 * in.
 */
import { BoxGeometry } from 'three'
import { brandMark } from '../morph/brand-mark.ts'
import { morphShapes } from '../morph/shapes.ts'

/**
 * Draws the product's mark: the outline of the blob at one moment, seen by the loader's camera.
 * Run as a script it prints the path that `brand-mark.ts` holds.
 */
export function traceBrandMark({ source, pointCount, viewBoxSize, clearSpace }: typeof brandMark): string {
  // The box supplies the vertices and the triangles between them. `solid` keeps the vertices'
  // order, so the box's index fits the blob too.
  const box = new BoxGeometry(2, 2, 2, source.segments, source.segments, source.segments)
  const solid = new Float32Array(box.attributes.position!.array.length)
  morphShapes(box.attributes.position!.array).writeBlob(solid, source.time)

  const [sinX, cosX] = [Math.sin(source.tiltX), Math.cos(source.tiltX)]
  const [sinY, cosY] = [Math.sin(source.rotationY), Math.cos(source.rotationY)]
  // The field of view is in degrees, and dividing by 360 takes half of it in radians: 90 degrees
  // give tan 45° = 1 and a focal length of 1.
  const focal = 1 / Math.tan((source.cameraFov * Math.PI) / 360)
  const seen = Array.from({ length: solid.length / 3 }, (_, vertex) => {
    const [x, y, z] = solid.subarray(vertex * 3, vertex * 3 + 3) as unknown as [number, number, number]
    // First the turn about the y axis, then the tilt about x; swapping them would give another
    // view. `depth` is the distance in front of the camera, and y changes its sign because it
    // points down in SVG.
    const turnedX = x * cosY + z * sinY
    const turnedZ = z * cosY - x * sinY
    const depth = source.cameraZ - (y * sinX + turnedZ * cosX)
    return { x: (turnedX * focal) / depth, y: -((y * cosX - turnedZ * sinX) * focal) / depth }
  })

  // From the middle, the outline is the farthest edge that a ray meets in each direction.
  const middle = {
    x: (Math.min(...seen.map((p) => p.x)) + Math.max(...seen.map((p) => p.x))) / 2,
    y: (Math.min(...seen.map((p) => p.y)) + Math.max(...seen.map((p) => p.y))) / 2,
  }
  const index = box.index!.array
  const outline = Array.from({ length: pointCount }, (_, step) => {
    const angle = (step / pointCount) * 2 * Math.PI
    const ray = { x: Math.cos(angle), y: Math.sin(angle) }
    let farthest = 0
    for (let i = 0; i < index.length; i++) {
      const a = seen[index[i]!]!
      // Three index entries make a triangle. The third corner pairs with the first again: 0–1,
      // 1–2, 2–0.
      const b = seen[index[i % 3 === 2 ? i - 2 : i + 1]!]!
      const edge = { x: b.x - a.x, y: b.y - a.y }
      const from = { x: a.x - middle.x, y: a.y - middle.y }
      const cross = ray.x * edge.y - ray.y * edge.x
      // The ray and the edge are parallel, or the edge has no length; the divisions below would
      // have no finite result.
      if (cross === 0) continue
      // Solves `along * ray = from + onEdge * edge`. For the ray (1, 0) and an edge from (2, -1)
      // to (2, 1), `cross` is 2, `along` 2 and `onEdge` 0.5: a hit in the edge's middle. Hits
      // behind the middle are negative and never beat the starting 0.
      const along = (from.x * edge.y - from.y * edge.x) / cross
      const onEdge = (from.x * ray.y - from.y * ray.x) / cross
      if (onEdge >= 0 && onEdge <= 1 && along > farthest) farthest = along
    }
    return { x: ray.x * farthest, y: ray.y * farthest }
  })

  const [left, right] = [Math.min(...outline.map((p) => p.x)), Math.max(...outline.map((p) => p.x))]
  const [top, bottom] = [Math.min(...outline.map((p) => p.y)), Math.max(...outline.map((p) => p.y))]
  // One scale for both directions keeps the proportions, and the longer side decides. A 4 by 2
  // outline in a box of 100 with 10 clear is scaled by 80 / 4 = 20 and reaches from 10 to 90
  // across.
  const scale = (viewBoxSize - 2 * clearSpace) / Math.max(right - left, bottom - top)
  const place = (value: number, low: number, high: number) =>
    Number((viewBoxSize / 2 + (value - (low + high) / 2) * scale).toFixed(2))
  return `M${outline.map((p) => `${place(p.x, left, right)} ${place(p.y, top, bottom)}`).join('L')}Z`
}

// Importing the function prints nothing.
if (import.meta.main) console.log(traceBrandMark(brandMark))
