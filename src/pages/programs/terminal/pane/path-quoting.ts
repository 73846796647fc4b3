/** Characters that end a word or mean something in one shell or another. */
const QUOTED = /[\s&()[\]{}^=;!'+,$~%`]/
/** What a POSIX shell still obeys between double quotes, or without quotes and not among the above. */
const OBEYED = /[$`"\\!|<>*?#]/
const CONTROL = /[\x00-\x1f\x7f-\x9f]/g

const escapeControl = (char: string): string => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`

/**
 * A dropped file's path as the program in a pane takes it. In a POSIX shell no file name may run a command, and in
 * none may a line break in a name submit the line.
 */
export function quotePath(path: string, posixShell: boolean): string {
  if (path.search(CONTROL) >= 0) return `$'${path.replace(/[\\']/g, '\\$&').replace(CONTROL, escapeControl)}'`
  if (posixShell && OBEYED.test(path)) return `'${path.replaceAll("'", "'\\''")}'`
  return QUOTED.test(path) ? `"${path}"` : path
}
