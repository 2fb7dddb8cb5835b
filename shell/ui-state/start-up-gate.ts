const gate = Promise.withResolvers<void>()

/** Open once the page has loaded what it shows, or has given up on it: before that nothing is sent for the person. */
export const startUpSettled: Promise<void> = gate.promise

export const settleStartUp = gate.resolve
