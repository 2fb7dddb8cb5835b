import packageFile from '../../package.json' with { type: 'json' }

export const PRODUCT_VERSION: string = packageFile.version

/** What an app is called until someone names it. */
export const UNTITLED_APP_NAME = 'Untitled app'
