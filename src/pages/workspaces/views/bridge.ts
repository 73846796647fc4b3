import type { Yelto } from '#bridge'

/** Asked for at each call: the page's object is there before the page, but not before a test. */
export const bridge = (): Yelto => globalThis.yelto ?? {}
