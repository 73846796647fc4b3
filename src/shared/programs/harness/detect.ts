import { type HarnessId, isHarnessId } from './caps.ts'

export const RUNNERS: readonly string[] = ['npx', 'bunx', 'pnpx', 'pnpm', 'yarn', 'uvx']

/** Program name to harness. Claude Code and Codex have pane kinds of their own and are never told by a command. */
const BIN_HARNESS: ReadonlyMap<string, HarnessId> = new Map(
  (['opencode', 'gemini', 'cursor-agent', 'copilot', 'grok', 'aider', 'amp', 'kimi', 'droid'] as const).map((id) => [
    id,
    id,
  ]),
)

/** The first three words of a command line, without their quotes. */
function commandWords(command: string): string[] {
  const words: string[] = []
  for (const [word, double, single] of command.trim().matchAll(/"([^"]*)"|'([^']*)'|\S+/g)) {
    words.push(double ?? single ?? word)
    if (words.length === 3) break
  }
  return words
}

/** The bare name of a program: no quotes, folder or script extension, in lower case. */
export const binName = (token: string): string =>
  token
    .replace(/^["']/, '')
    .replace(/["']$/, '')
    .replace(/^.*[\\/]/, '')
    .replace(/\.(?:exe|cmd|bat|ps1|sh)$/i, '')
    .toLowerCase()

/** A command that signs in to an agent program; its pane runs no agent. */
const isLoginCommand = (command: string): boolean =>
  /\bsetup-token\b/.test(command) || /\bcodex(?:\.\w+)?["']?\s+login\b/i.test(command)

export function harnessFromCommand(command: string): HarnessId | undefined {
  const [first, second, third] = commandWords(command)
  if (first === undefined) return undefined
  let name = binName(first)
  if (RUNNERS.includes(name) && second !== undefined) {
    name = binName(second === 'dlx' || second === 'exec' ? (third ?? '') : second)
  }
  return BIN_HARNESS.get(name)
}

/** The fields that a pane record and the options of a spawn have in common. */
export interface HarnessSubject {
  agent: string
  customCommand?: string
  engineId?: string
}

/** The agent program of a pane; none for a plain shell, a login command and panes without a process. */
export function harnessOf(pane: HarnessSubject | null | undefined): HarnessId | undefined {
  if (!pane) return undefined
  if (pane.agent === 'claude' || pane.agent === 'codex') return pane.agent
  if (pane.agent !== 'custom') return undefined
  const command = pane.customCommand ?? ''
  if (isLoginCommand(command)) return undefined
  const named = harnessFromCommand(command)
  if (named) return named
  const { engineId } = pane
  return isHarnessId(engineId) && engineId !== 'claude' && engineId !== 'codex' ? engineId : 'generic'
}
