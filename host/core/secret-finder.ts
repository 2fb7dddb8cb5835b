export type Stretch = [start: number, end: number]

/**
 * Finds all registered values in one pass over a text, however many there are (Aho and Corasick). Their
 * characters form a tree in flat arrays, where 0 is the root and means "none" as a child or sibling.
 */
export class SecretFinder {
  readonly #character: Uint16Array
  readonly #firstChild: Int32Array
  readonly #nextSibling: Int32Array
  /** The node of the longest end of this node's text that also begins a value. */
  readonly #shorter: Int32Array
  /** Length of the longest value that ends here. */
  readonly #found: Uint16Array

  constructor(values: ReadonlySet<string>) {
    let size = 1
    for (const value of values) size += value.length
    this.#character = new Uint16Array(size)
    this.#firstChild = new Int32Array(size)
    this.#nextSibling = new Int32Array(size)
    this.#shorter = new Int32Array(size)
    this.#found = new Uint16Array(size)
    let count = 1
    for (const value of values) {
      let node = 0
      for (let at = 0; at < value.length; at += 1) {
        const character = value.charCodeAt(at)
        let child = this.#child(node, character)
        if (child === 0) {
          child = count
          count += 1
          this.#character[child] = character
          this.#nextSibling[child] = this.#firstChild[node]!
          this.#firstChild[node] = child
        }
        node = child
      }
      this.#found[node] = value.length
    }
    this.#linkShorterEnds(count)
  }

  #child(node: number, character: number): number {
    let child = this.#firstChild[node]!
    while (child !== 0 && this.#character[child] !== character) child = this.#nextSibling[child]!
    return child
  }

  #step(node: number, character: number): number {
    let from = node
    for (;;) {
      const child = this.#child(from, character)
      if (child !== 0 || from === 0) return child
      from = this.#shorter[from]!
    }
  }

  #linkShorterEnds(count: number): void {
    // Level by level: a node's shorter end lies on a level above it.
    const queue = new Int32Array(count)
    let length = 1
    for (let at = 0; at < length; at += 1) {
      const node = queue[at]!
      for (let child = this.#firstChild[node]!; child !== 0; child = this.#nextSibling[child]!) {
        const shorter = node === 0 ? 0 : this.#step(this.#shorter[node]!, this.#character[child]!)
        this.#shorter[child] = shorter
        this.#found[child] ||= this.#found[shorter]!
        queue[length] = child
        length += 1
      }
    }
  }

  /** The stretches of a text that values cover, in order. Finds that overlap are one stretch. */
  stretches(text: string): Stretch[] {
    const stretches: Stretch[] = []
    let node = 0
    for (let at = 0; at < text.length; at += 1) {
      node = this.#step(node, text.charCodeAt(at))
      const length = this.#found[node]!
      if (length === 0) continue
      const end = at + 1
      let start = end - length
      while (stretches.length > 0 && stretches.at(-1)![1] > start) {
        start = Math.min(start, stretches.pop()![0])
      }
      stretches.push([start, end])
    }
    return stretches
  }
}
