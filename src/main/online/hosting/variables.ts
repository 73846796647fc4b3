import type { EnvChange } from '#shared/online/hosting'

/** A server keeps each variable on one line. There this character stands for a line feed, as private keys have them. */
const LINE_BREAK = '\u2028'

export const onOneLine = (value: string): string => value.replaceAll(/\r?\n/g, LINE_BREAK)

/** A change of variables as the host script reads it. */
export const envInput = (change: EnvChange): string =>
  JSON.stringify(change, (_, value: unknown) => (typeof value === 'string' ? onOneLine(value) : value))
