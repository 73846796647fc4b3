/** Whether the system asks for less motion. */
export const reduceMotion = (): boolean => globalThis.matchMedia?.('(prefers-reduced-motion: reduce)').matches ?? false
