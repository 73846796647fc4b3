import type { ShellLaunch } from '#shared/platform'
import { shellKind } from './launch-parts.ts'

/** Windows takes one finished text as well, which reaches the program as it is. */
export type LaunchArguments = string[] | string

export interface PreparedShell {
  args: LaunchArguments
  /** typed into the shell once it is ready */
  launchCmd: string | null
}

type ResolveBin = (name: string) => string | null

/** How the shell comes to run the command: by its arguments where it takes one that way, else by typing. */
export function preparePtyLaunch(
  { file, args }: ShellLaunch,
  command: string | undefined,
  resolveBin: ResolveBin,
): PreparedShell {
  if (!command) return { args, launchCmd: null }
  const kind = args.length === 0 ? shellKind(file) : undefined
  if (kind === 'powershell') {
    const encoded = Buffer.from(command, 'utf16le').toString('base64')
    return { args: ['-NoLogo', '-NoExit', '-EncodedCommand', encoded], launchCmd: null }
  }
  if (kind !== 'cmd') return { args, launchCmd: command }
  const absolute = absoluteHead(command, resolveBin)
  return /[\r\n]/.test(absolute) ? { args, launchCmd: absolute } : { args: `/s /k "${absolute}"`, launchCmd: null }
}

/** Whether a process of Windows is a shell that was started as above, and so outlives its command. */
export const outlivesCommand = (commandLine: string): boolean =>
  /(?:\/s \/k|-NoLogo -NoExit -EncodedCommand) /.test(commandLine)

/** cmd would run a program of the project folder by its bare name, so the name becomes a path first. */
function absoluteHead(command: string, resolveBin: ResolveBin): string {
  const [, blanks = '', name = ''] = command.match(/^(\s*)([^\s"'\\/&|<>^()%!]+)(?=\s|$)/) ?? []
  const path = name && resolveBin(name)
  if (!path || !/[\\/]/.test(path)) return command
  return blanks + (/\s/.test(path) ? `"${path}"` : path) + command.slice(blanks.length + name.length)
}
