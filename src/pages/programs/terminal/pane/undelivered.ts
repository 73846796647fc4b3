import type { Refused } from '#shared/programs/terminals'
import { sanitizePaste } from './paste.ts'

/** In one line, without anything that a terminal would obey. Texts that follow each other share their reason. */
export const undelivered = (lines: readonly Refused[]): string =>
  lines
    .map(({ text, reason }, at) => {
      const line = sanitizePaste(text).replace(/[\r\n\t]+/g, ' ')
      return lines[at + 1]?.reason === reason ? line : `${line} (${reason})`
    })
    .join(' · ')
