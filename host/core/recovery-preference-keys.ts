/** The settings in an app's `config.json` that a Recovery point holds and a restore writes back. */
export const RECOVERY_PREFERENCE_KEYS = ['lastModel', 'thinkingLevel', 'thinkingLevelByModel', 'zen'] as const
