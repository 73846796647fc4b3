import type { LaunchPlan } from './types.ts'

/** How Windows programs split their command line: backslashes count only before a double quote. */
export const quoteCmdArg = (arg: string): string => `"${arg.replace(/(\\*)("|$)/g, '$1$1$2').replaceAll('"', '\\"')}"`

/** A word of PowerShell that means nothing but itself. Typographic quotes end it as plain ones do. */
export const powerShellWord = (text: string): string => `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`

/**
 * Characters on which the command interpreter acts. Each gets a caret for each of the two readings: that of our line,
 * and that of the launcher script's line into which the arguments are copied.
 */
const escapeForInterpreter = (text: string): string => {
  const once = (part: string) => part.replace(/["^&|<>()!]/g, '^$&')
  return keepPercents(once(once(text)))
}

/**
 * A caret does not stop `%NAME:~0,1%`. The second percent sign begins a variable's part of no length, so that the
 * first one stays alone; the script's own reading leaves percent signs in copied arguments alone.
 */
const keepPercents = (text: string): string => text.replaceAll('%', '%%cd:~,%')

const isBatch = (bin: string): boolean => /\.(?:cmd|bat)$/i.test(bin)

/** The system refuses to start a batch file as a program, so the interpreter is started with one finished line. */
export function windowsSpawnPlan(bin: string, args: readonly string[], comSpec: string): LaunchPlan {
  if (!isBatch(bin)) return { bin, args: [...args], verbatim: false }
  const line = [keepPercents(quoteCmdArg(bin)), ...args.map((arg) => escapeForInterpreter(quoteCmdArg(arg)))].join(' ')
  return { bin: comSpec, args: ['/d', '/s', '/c', `"${line}"`], verbatim: true }
}
