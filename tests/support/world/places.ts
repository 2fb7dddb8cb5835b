import { join } from 'node:path'

export const PROJECT_ROOT = join(import.meta.dirname, '../../..')
export const DIST = join(PROJECT_ROOT, 'dist')
export const CACHE = join(PROJECT_ROOT, '.cache')

/** The world's own files, as its processes see them. */
export const WORLD_FOLDER = '/tmp/world'

/** Both come from ranges that are kept for documentation: they look public and belong to nobody. */
export const PUBLIC_ADDRESS = '203.0.113.7'
export const GUEST_SERVICES_ADDRESS = '198.51.100.10'

export const REGISTRY_NAME = 'registry.example'
