import { platform, powerShellWord, shellWord } from '#shared/platform'

const literal = (text: string) => (platform.isWindows ? powerShellWord(text) : shellWord(text))

/**
 * A branch or path for a command that an agent or the user repeats. Git allows names that a shell would run, and a stranger's pull
 * request brings its own. On Windows it is for PowerShell: Git Bash runs nothing of it either, but finds no name with an apostrophe.
 */
export const inShell = (name: string): string => (/^[\w./-]+$/.test(name) ? name : literal(name))
