/**
 * The tones a status can have; StatusDot needs a colour for each, so adding one means adding it
 * there.
 */
export type Tone = 'ok' | 'warn' | 'err' | 'default'
