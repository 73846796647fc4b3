import { HARNESS_CAPS, type HarnessId, harnessLabel, isHarnessId, programCan } from './caps.ts'

export const RUNNERS: readonly string[] = ['npx', 'bunx', 'pnpx', 'pnpm', 'yarn', 'uvx']

/** The words of a command line, without their quotes. */
export const commandWords = (command: string): string[] =>
  Array.from(command.matchAll(/"([^"]*)"|'([^']*)'|\S+/g), ([word, double, single]) => double ?? single ?? word)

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

/** Programs whose panes are of a kind of their own are never told by a command. */
const toldByCommand = (name: unknown): name is HarnessId =>
  isHarnessId(name) && name !== 'generic' && !HARNESS_CAPS[name].ownKind

export function harnessFromCommand(command: string): HarnessId | undefined {
  const [first, second, third] = commandWords(command)
  if (first === undefined) return undefined
  let name = binName(first)
  if (RUNNERS.includes(name) && second !== undefined) {
    name = binName(second === 'dlx' || second === 'exec' ? (third ?? '') : second)
  }
  return toldByCommand(name) ? name : undefined
}

/** The program that a command runs in any place, as in `cd api && opencode`. A file like `opencode.json` names none. */
export const harnessWithin = (command: string): HarnessId | undefined =>
  commandWords(command)
    .map((word) => binName(word).replace(/@.*$/, ''))
    .find(toldByCommand)

/** The fields that a pane record and the options of a spawn have in common. */
export interface HarnessSubject {
  agent: string
  customCommand?: string
  engineId?: string
}

/** The agent program of a pane; none for a plain shell, a login command and panes without a process. */
export function harnessOf(pane: HarnessSubject | null | undefined): HarnessId | undefined {
  if (!pane) return undefined
  if (programCan(pane.agent, 'ownKind')) return pane.agent
  if (pane.agent !== 'custom') return undefined
  const command = pane.customCommand ?? ''
  if (isLoginCommand(command)) return undefined
  const named = harnessFromCommand(command)
  if (named) return named
  const { engineId } = pane
  return toldByCommand(engineId) ? engineId : 'generic'
}

/** Whether the pane's next program goes on with the conversation of the last one. */
export function resumesConversation(pane: HarnessSubject): boolean {
  const harness = harnessOf(pane)
  return harness !== undefined && HARNESS_CAPS[harness].resume !== 'none'
}

/** Whether the pane is that of an agent program which we know, and not of a shell or some command of the user's own. */
export function isForAgent(pane: HarnessSubject | null | undefined): boolean {
  const harness = harnessOf(pane)
  return harness !== undefined && harness !== 'generic'
}

/** The variables that a command sets for its program, also by PowerShell's "$env:". */
const VARIABLES = /^(?:\s*[\w$:]+=(?:"[^"]*"|'[^']*'|\S)*)+/

/** What a pane of kind "custom" runs. Of the user's own command only the program: the rest may hold a password. */
export function customProgram(pane: HarnessSubject): string {
  if (isForAgent(pane)) return harnessLabel(harnessOf(pane))
  const [program = ''] = commandWords((pane.customCommand ?? '').replace(VARIABLES, ''))
  return binName(program)
}
