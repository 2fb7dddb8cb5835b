import type { Services } from '../start/services.ts'

/** The services of an application that has no apps, apart from what a test gives. */
export function scriptedServices(given: Partial<Services> = {}): Services {
  return {
    apps: { open: null, busy: false, blockWork: () => {}, shutdown: async () => ({ errors: [] }) },
    openLastApp: async () => {},
    finishDeletions: async () => {},
    installSkills: async () => {},
    contactConnect: async () => {},
    ...given,
  }
}
