/**
 * Lets TypeScript take a `.svg?raw` import as a plain string.
 */
declare module '*.svg?raw' {
  const text: string
  export default text
}
