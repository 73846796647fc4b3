import type { Yelto } from '#bridge'

/** Asked for at each call: the page's object is there before the page, but not before a test. */
export const bridge = (): Yelto => globalThis.yelto ?? {}

/** Notes a step of the user for the local statistics; nobody waits for it. */
export function record(event: string, payload?: Record<string, unknown>): void {
  bridge().statsRecord?.(event, payload)
}
