/** Where this build finds its maker. The page repeats two of these, and the compiler keeps them equal. */
export const DOWNLOAD_SITE = 'quorlin.example'
export const SUPPORT_ORIGIN = 'https://support.quorlin.example'
export const SUPPORT_EMAIL = 'support@quorlin.example'

/** The service through which people sign in to Google Drive. */
export const OAUTH_BROKER_ORIGIN = 'https://oauth.quorlin.example'

/** The service through which people share apps. */
export const CONNECT_ORIGIN = 'https://connect.quorlin.example'
/** The SHA-256 of its signing key, in lower-case hex. While this is empty, the key is trusted on first use. */
export const CONNECT_SIGNING_KEY_SHA256 = ''
