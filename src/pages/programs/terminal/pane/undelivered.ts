import type { Refused } from './core.ts'
import { sanitizePaste } from './paste.ts'

/** In one line, without anything that a terminal would obey. */
export const undelivered = ({ text, reason }: Refused): string =>
  `${sanitizePaste(text).replace(/[\r\n\t]+/g, ' ')} (${reason})`
