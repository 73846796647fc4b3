import { sha256 } from '#shared/platform'

/** Depends on the order of the keys, so a stored record is digested as it was parsed. */
export const digestOf = (value: unknown): string => sha256(JSON.stringify(value))
