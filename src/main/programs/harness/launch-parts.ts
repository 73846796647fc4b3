import { powerShellWord, shellWord } from '#shared/platform'

/** One argument of a launch: as the program gets it, and as it is typed into a shell. */
export interface LaunchPart {
  value: string
  text: string
}

export type ShellKind = 'posix' | 'fish' | 'powershell' | 'cmd'

const KINDS: Readonly<Record<string, ShellKind>> = {
  fish: 'fish',
  pwsh: 'powershell',
  powershell: 'powershell',
  cmd: 'cmd',
}

export function shellKind(file: string): ShellKind {
  const name = file
    .replace(/^.*[\\/]/, '')
    .replace(/\.exe$/i, '')
    .toLowerCase()
  return KINDS[name] ?? 'posix'
}

/** Other shells, such as nu or tcsh, know no `.`, `eval`, `export` and `NAME=value command` of this form. */
export const isUsual = (file: string): boolean => /(?:^|\/)(?:ba|da|z|k|mk|a|fi)?sh$/.test(file)

const CONTROLS = /[\x00-\x1f\x7f]/g

/** Characters that a shell acts on inside double quotes. In cmd nothing stops the percent sign, so quotes must do. */
const ACTIVE: Readonly<Record<ShellKind, RegExp>> = {
  posix: /[$`\\!\x00-\x1f\x7f]/,
  fish: /[$`\\!\x00-\x1f\x7f]/,
  powershell: /[$`“”„\x00-\x1f\x7f]/,
  cmd: /[\x00-\x1f\x7f]/,
}

const escapedControl = (character: string) => `\\x${character.charCodeAt(0).toString(16).padStart(2, '0')}`

/** The text as one word on which the shell does not act. Typed control characters would act as keys. */
export const literal: Readonly<Record<ShellKind, (text: string) => string>> = {
  posix: (text) =>
    text.search(CONTROLS) < 0
      ? shellWord(text)
      : `$'${text.replace(/[\\']/g, '\\$&').replace(CONTROLS, escapedControl)}'`,
  fish: (text) => `'${text.replace(/[\\']/g, '\\$&').replace(CONTROLS, (key) => `'${escapedControl(key)}'`)}'`,
  powershell: (text) => powerShellWord(text.replace(CONTROLS, '')),
  cmd: (text) => `"${text.replace(CONTROLS, '')}"`,
}

export const word = (value: string): LaunchPart => ({ value, text: value })

/** A value in double quotes, without double quotes of its own. */
export function quoted(raw: string, shell: ShellKind): LaunchPart {
  const value = raw.replaceAll('"', '')
  return { value, text: ACTIVE[shell].test(value) ? literal[shell](value) : `"${value}"` }
}

/** A value that may hold double quotes, such as an assignment of a configuration file. */
export function shellQuoted(raw: string, shell: ShellKind): LaunchPart {
  if (!raw.includes('"')) return quoted(raw, shell)
  const value = raw.replaceAll("'", '')
  return { value, text: shell === 'cmd' ? `'${value}'` : literal[shell](value) }
}

export const flag = (name: string, value: LaunchPart): LaunchPart[] => [word(name), value]
