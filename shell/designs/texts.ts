/**
 * Holds the wording of the design screens in one place, as fixed strings and as small functions
 * that insert a label or a position.
 */
export const designTexts = {
  loading: 'Loading designs…',
  none: 'No designs available. You can choose one later.',
  nothingToRestore: 'No design migration is available to roll back',
}

export const carouselTexts = {
  label: 'Choose a design',
  // The position is printed as given, so callers must count from one: slide('Mono', 2, 6) gives
  // "Mono, 2 of 6".
  slide: (label: string, position: number, count: number) => `${label}, ${position} of ${count}`,
  previous: 'Previous design',
  next: 'Next design',
}

/**
 * The texts unchanged, putBack and needsModel each claim a certain state of the app after a
 * failure, so designFailureDescription has to match them to the failure code.
 */
export const chooserTexts = {
  title: 'Choose your app’s design',
  description: 'Select a design. The app changes only after you choose Use this design.',
  catalog: 'Design catalog',
  restore: 'Restore previous',
  restoreQuestion:
    'Restore the previous design? Your app goes back to how it was before its design was changed, so everything that was built since then goes too. Its data stays.',
  select: 'Select a design',
  current: 'Current design',
  use: 'Use this design',
  busy: 'Updating your app…',
  changed: (label: string) => `${label} is now your app’s design`,
  failed: (label: string) => `Couldn’t use ${label}`,
  unchanged:
    'Your app and current design were left unchanged because Quorlin couldn’t prepare the app safely.',
  putBack: 'Your previous design was restored. You can try again.',
  needsModel:
    'The assistant has to rebuild your app for this change, so connect a model in Settings first. Your previous design was restored.',
  restored: 'Previous design restored',
  restoreFailed: 'Couldn’t restore the previous design',
}
