import { binName, harnessFromCommand, OPENCODE_SESSION_RE, RUNNERS } from '#shared/programs/harness'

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
  const words = [...command.trim().matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map(([word, a, b]) => a ?? b ?? word)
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
