import { byNumber } from '#shared/base'

/** Characters that end a word or mean something in one shell or another. */
const QUOTED = /[\s&()[\]{}^=;!'+,$~%`]/
/** What a POSIX shell still obeys between double quotes, or without quotes and not among the above. */
const OBEYED = /[$`"\\!|<>*?#]/
const CONTROL = /[\x00-\x1f\x7f-\x9f]/
const NUMBERED = /[\x00-\x1f\x7f-\x9f'\\]/g

/**
 * A dropped file's path as the program in a pane takes it. In a POSIX shell no file name may run a command, and in
 * none may a line break in a name submit the line.
 */
export function quotePath(path: string, posixShell: boolean): string {
  // Quotes go by their numbers too: not every shell knows this form, and none may see its end too early.
  if (CONTROL.test(path)) return `$'${path.replace(NUMBERED, byNumber)}'`
  // Fish also obeys a backslash between single quotes, so both signs stand outside of them.
  if (posixShell && OBEYED.test(path)) return `'${path.replace(/['\\]/g, "'\\$&'")}'`
  return QUOTED.test(path) ? `"${path}"` : path
}
