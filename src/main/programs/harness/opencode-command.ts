import type { SpawnOptions } from '#main/programs/terminals'
import {
  binName,
  commandWords,
  harnessFromCommand,
  harnessOf,
  OPENCODE_SESSION_RE,
  RUNNERS,
} from '#shared/programs/harness'

export interface OpencodeCommand {
  bin: string
  session?: string
}

/**
 * Reads a command that starts OpenCode and does nothing else: only such a one may be built anew. Anything with a
 * subcommand or another option is the user's own. `trusted`: the pane is known to run OpenCode, whatever its name.
 */
export function parseOpencodeCommand(command: string, { trusted = false } = {}): OpencodeCommand | undefined {
  if (!trusted && harnessFromCommand(command) !== 'opencode') return undefined
  const words = commandWords(command)
  const bin = words.shift()
  if (!bin || RUNNERS.includes(binName(bin))) return undefined
  let session: string | undefined
  while (words.length > 0) {
    const option = words.shift()
    if (option === '--standalone') continue
    if (option !== '--session' && option !== '-s') return undefined
    session = words.shift()
    if (!session || !OPENCODE_SESSION_RE.test(session)) return undefined
  }
  return session ? { bin, session } : { bin }
}

/** A program path in the form in which it is a command of one word. */
export const asCommand = (bin: string): string => (/\s/.test(bin) ? `"${bin}"` : bin)

/** The command that runs a pane's OpenCode; nothing for other programs, and where the user has written what it is to do. */
export function opencodeCommandOf(options: SpawnOptions): string | undefined {
  if (harnessOf(options) !== 'opencode') return undefined
  const command = parseOpencodeCommand(options.customCommand ?? '', { trusted: options.engineId === 'opencode' })
  return command && asCommand(command.bin)
}
