import { closeSync, openSync, readSync } from 'node:fs'
import type { TestSurroundings } from '../../platform/desktop/testing/test-surroundings.ts'
import { until } from '../support/until.ts'

/** Offsets in the header of an XWD file, which a colour map of 12 bytes an entry follows. */
const XWD = { headerSize: 0, bytesPerLine: 48, colours: 76, length: 100 }

export type Point = readonly [x: number, y: number]

/** A display whose pixels are read from the X server's own memory: a screenshot would disturb what is measured. */
export class Screen implements Disposable {
  readonly #file: number
  readonly #firstPixel: number
  readonly #bytesPerLine: number

  /** Becomes the display of all that is started in these surroundings from now on. */
  static async open(surroundings: TestSurroundings): Promise<Screen> {
    await surroundings.openDisplay(['-fbdir', surroundings.folder, '-noreset'])
    return new Screen(openSync(surroundings.path('Xvfb_screen0'), 'r'))
  }

  private constructor(file: number) {
    this.#file = file
    const header = this.#read(0, XWD.length)
    this.#firstPixel = header.readUInt32BE(XWD.headerSize) + 12 * header.readUInt32BE(XWD.colours)
    this.#bytesPerLine = header.readUInt32BE(XWD.bytesPerLine)
  }

  /** As 0xRRGGBB. */
  colourAt([x, y]: Point): number {
    return this.#read(this.#firstPixel + y * this.#bytesPerLine + x * 4, 4).readUInt32LE() & 0xffffff
  }

  /** Resolves with the time at which the point was first seen in such a colour. */
  async shows(what: string, point: Point, accepts: (colour: number) => boolean): Promise<number> {
    await until(what, () => accepts(this.colourAt(point)), { every: 5, seconds: 300 })
    return performance.now()
  }

  [Symbol.dispose](): void {
    closeSync(this.#file)
  }

  #read(position: number, length: number): Buffer {
    const bytes = Buffer.alloc(length)
    readSync(this.#file, bytes, { position })
    return bytes
  }
}
