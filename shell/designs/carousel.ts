/** Where a key leads from one slide; keys that lead nowhere stay. */
export function slideAfterKey(key: string, index: number, count: number): number {
  const target = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: count - 1 }[key]
  return target === undefined || target < 0 || target >= count ? index : target
}

export function nearestSlide(centres: number[], middle: number): number {
  const distances = centres.map((centre) => Math.abs(centre - middle))
  return distances.indexOf(Math.min(...distances))
}
