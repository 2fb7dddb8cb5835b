// Node's own answers every look at it with a warning; the stores take a page without storage as it is.
Object.defineProperty(globalThis, 'localStorage', { value: undefined })

export {}
