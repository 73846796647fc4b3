import { isRecord } from '#shared/unknown'

/** A record as an agent program writes it; any field may be missing. */
export type Json = Record<string, unknown>

/** The records of a session file's last lines. One may be broken, or only half written. */
export const recordsOf = (lines: readonly string[]): Json[] =>
  lines.flatMap((line) => {
    try {
      const record: unknown = JSON.parse(line)
      return isRecord(record) ? [record] : []
    } catch {
      return []
    }
  })
