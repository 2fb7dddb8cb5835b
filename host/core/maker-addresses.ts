/** Where this build finds its maker. The page repeats two of these, and the compiler keeps them equal. */
export const DOWNLOAD_SITE = 'quorlin.example'
export const SUPPORT_ORIGIN = 'https://support.quorlin.example'
export const SUPPORT_EMAIL = 'support@quorlin.example'
