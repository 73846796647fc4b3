import { posix } from 'node:path'

const MARKER = '__YELTO_PATH__='

/** Starts on a line of its own, also after a greeting that ended without one. */
export const PRINT_PATH = `printf '\\n%s%s\\n' '${MARKER}' "$PATH"`

/** Other shells refuse joined flags and such a line: `sh` runs it for them, with the variables that they have set. */
const BY_SH: Readonly<Record<string, readonly string[]>> = {
  nu: ['-l', '-c', '^sh -c $env.YELTO_LINE'],
  csh: ['-c', 'sh -c "$YELTO_LINE"'],
  tcsh: ['-c', 'sh -c "$YELTO_LINE"'],
}

/** How that shell gets the line in `YELTO_LINE`; nothing for one that takes it as it is. */
export const bySh = (shell: string): readonly string[] | undefined => BY_SH[posix.basename(shell)]

/** Printed behind an answer: a shell that could not be asked says nothing either. */
export const ANSWERED = '__YELTO_ANSWERED__'

/** Whether the shell came to the line that it was given: its start files may print something too. */
export const isAnswer = (output: string): boolean => output.includes(MARKER) || output.includes(ANSWERED)

/** The PATH that the line has printed; '' when it has not. */
export function loginPath(output: string): string {
  const last = output
    .split('\n')
    .map((line) => line.trim())
    .findLast((line) => line.startsWith(MARKER))
  const path = last?.slice(MARKER.length) ?? ''
  // Folders may have blanks in their names, as "Visual Studio Code.app"; what names none is rather some message.
  return path.includes(':') && !path.split(':').every(isRelative) ? path : ''
}

/** The variables that `env` has printed. One that a start file prints before counts less. */
export const variablesIn = (output: string): Record<string, string> =>
  Object.fromEntries(Array.from(output.matchAll(/^(\w+)=(.*)$/gm), ([, name, value]) => [name, value]))

const isRelative = (folder: string) => !folder.trim().startsWith('/')

const withoutRelative = (folders: readonly string[]) =>
  [...new Set(folders.map((folder) => folder.trim()))].filter((folder) => !isRelative(folder))

/** The user's shells also look for programs in the folder in which they are: an empty name means that one too. */
export function searchesWorkingFolder(output: string): boolean {
  const path = loginPath(output)
  return path !== '' && path.split(':').some(isRelative)
}

/**
 * The login shell's folders first: there the user put what they want to be found. Those named relative to the working
 * folder, as `node_modules/.bin`, are for his own shells: a program that we start in a project would find its helpers
 * among the project's files.
 */
export function mergeLoginPath(
  current: string,
  output: string,
  extra: readonly string[],
  exists: (path: string) => boolean,
): string {
  return withoutRelative([...loginPath(output).split(':'), ...current.split(':'), ...extra.filter(exists)]).join(':')
}

/**
 * `current`, and before it what the shell puts first in a project; nothing where that is the same. Where the shell has only
 * lost folders, the project's version of Node.js is not installed, and mise has left a shim that fails: the default version
 * is the better one.
 */
export function withProjectFolders(current: string, output: string): string | undefined {
  const ofShell = withoutRelative(loginPath(output).split(':'))
  let rest = current.split(':')
  const lastOfProject = ofShell.findLastIndex((folder) => {
    const at = rest.lastIndexOf(folder)
    if (at < 0) return true
    rest = rest.slice(0, at)
    return false
  })
  if (lastOfProject < 0) return undefined
  return withoutRelative([...ofShell.slice(0, lastOfProject + 1), ...current.split(':')]).join(':')
}
