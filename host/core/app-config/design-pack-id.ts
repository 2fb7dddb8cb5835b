const PATTERN = /^(theme|system)\.[a-z0-9][a-z0-9-]{0,62}$/

/** The form of a design pack's id; whether there is such a pack is the catalog's to say. */
export function isDesignPackId(id: string): boolean {
  return PATTERN.test(id)
}
