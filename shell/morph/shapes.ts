/** The solid's forms: positions of a divided box, pushed into a cube, a sphere, a pyramid or a living blob. */
export type Shape = 'blob' | 'cube' | 'sphere' | 'pyramid'

export const SEGMENTS = 16
export const START_TILT = 0.35
export const START_TURN = 0.6
export const TURNING_SPEED = 0.25

const SPHERE_RADIUS = 1.15
const CUBE_SCALE = 0.92
const PYRAMID = { halfWidth: 1, base: -0.6, apex: 1.4 }
const BLOB_AMPLITUDE = 0.85

/**
 * A blob stands between any two still forms, also where the last entry leads back to the first.
 * `write` relies on this.
 */
const SEQUENCE: readonly Shape[] = ['blob', 'cube', 'blob', 'sphere', 'blob', 'pyramid']
const BLOB_HOLD = 2
const SHAPE_HOLD = 6
const MORPH_TIME = 1.4

const holdOf = (shape: Shape) => (shape === 'blob' ? BLOB_HOLD : SHAPE_HOLD)
/**
 * Three blobs of 3.4 s and three other forms of 7.4 s make 32.4 s.
 */
const CYCLE = SEQUENCE.reduce((sum, shape) => sum + holdOf(shape) + MORPH_TIME, 0)

export interface MorphStage {
  from: Shape
  to: Shape
  progress: number
}

/** Which two forms the solid stands between after so many seconds, and how far it has come. */
export function morphStage(seconds: number): MorphStage {
  let rest = seconds % CYCLE
  let index = 0
  // The bound on `index` keeps the last form in place should rounding leave `rest` a hair too
  // large.
  while (index < SEQUENCE.length - 1 && rest >= holdOf(SEQUENCE[index]!) + MORPH_TIME) {
    rest -= holdOf(SEQUENCE[index]!) + MORPH_TIME
    index++
  }
  const from = SEQUENCE[index]!
  // The difference is negative while the form rests, hence the clamp to 0. The curve below starts
  // and ends gently: 0.25 becomes 0.15625, and 0.5 stays 0.5.
  const linear = Math.min(1, Math.max(0, (rest - holdOf(from)) / MORPH_TIME))
  return { from, to: SEQUENCE[(index + 1) % SEQUENCE.length]!, progress: linear * linear * (3 - 2 * linear) }
}

function noise(x: number, y: number, z: number, t: number): number {
  return (
    0.15 * Math.sin(3 * x + 1.5 * t) +
    0.12 * Math.cos(4 * y + 1.2 * t) +
    0.1 * Math.sin(2.5 * z + 0.8 * t) +
    0.08 * Math.sin(5 * x + 3 * y + 2 * t) +
    0.06 * Math.cos(4 * z + 2 * x + 1.7 * t) +
    0.04 * Math.sin(2 * (x + y + z) + 3 * t)
  )
}

export type Positions = Float32Array

export interface MorphShapes {
  /** Writes the form at that time over `target`, a position array as long as the box's own. */
  write(target: Positions, seconds: number): void
  writeStill(target: Positions): void
  writeBlob(target: Positions, seconds: number): void
}

/**
 * Expects the points of a box that reaches from -1 to 1, three numbers each. The still forms are
 * worked out once, here, and the blob anew for each time. Points that share a place share a
 * direction, so they move together and the surface doesn't tear at the box's edges.
 */
export function morphShapes(box: ArrayLike<number>): MorphShapes {
  const directions = new Float32Array(box.length)
  const cube = new Float32Array(box.length)
  const sphere = new Float32Array(box.length)
  const pyramid = new Float32Array(box.length)
  const blob = new Float32Array(box.length)

  for (let i = 0; i < box.length; i += 3) {
    const [x, y, z] = [box[i]!, box[i + 1]!, box[i + 2]!]
    // A point in the centre has length 0; the 1 avoids a division by zero.
    const length = Math.hypot(x, y, z) || 1
    // The factor shrinks from 1 at the bottom to 0 at the top, where all points meet in the apex
    // at 1.4.
    const taper = (1 - y) * 0.5 * PYRAMID.halfWidth
    directions.set([x / length, y / length, z / length], i)
    cube.set([x * CUBE_SCALE, y * CUBE_SCALE, z * CUBE_SCALE], i)
    pyramid.set([x * taper, PYRAMID.base + (y + 1) * 0.5 * (PYRAMID.apex - PYRAMID.base), z * taper], i)
  }
  for (let i = 0; i < box.length; i++) sphere[i] = directions[i]! * SPHERE_RADIUS

  function writeBlob(target: Positions, seconds: number) {
    for (let i = 0; i < directions.length; i += 3) {
      const x = directions[i]!
      const y = directions[i + 1]!
      const z = directions[i + 2]!
      // The waves add up to at most 0.55, so the radius stays between about 0.68 and 1.62 and
      // never reaches the centre.
      const radius = SPHERE_RADIUS + noise(x, y, z, seconds) * BLOB_AMPLITUDE
      target[i] = x * radius
      target[i + 1] = y * radius
      target[i + 2] = z * radius
    }
  }

  const still = { cube, sphere, pyramid }

  // Hands out the shared arrays themselves: callers may only read them, and the next blob
  // overwrites the last.
  function shapeAt(shape: Shape, seconds: number): Positions {
    if (shape !== 'blob') return still[shape]
    writeBlob(blob, seconds)
    return blob
  }

  return {
    writeBlob,
    writeStill: (target) => target.set(sphere),
    write(target, seconds) {
      const { from, to, progress } = morphStage(seconds)
      // At progress 1 nothing of `from` is left, so `to` is copied as it is.
      const a = shapeAt(progress === 1 ? to : from, seconds)
      if (progress === 0 || progress === 1) {
        target.set(a)
        return
      }
      // One of two neighbouring forms is always still, so the single blob array serves both sides.
      const b = shapeAt(to, seconds)
      for (let i = 0; i < target.length; i++) target[i] = a[i]! + (b[i]! - a[i]!) * progress
    },
  }
}
