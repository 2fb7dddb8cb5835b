/**
 * Types imported .webp files as address strings and admits .css imports.
 */
declare module '*.webp' {
  const address: string
  export default address
}
declare module '*.css'
