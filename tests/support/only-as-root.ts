/** Options of a test that mounts disks, makes networks or acts as another user. */
export const onlyAsRoot = { skip: process.getuid?.() !== 0 && 'it takes root' }
