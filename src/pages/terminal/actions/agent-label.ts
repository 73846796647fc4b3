import type { IconName } from '#pages/shell/icons'
import { harnessOf } from '#shared/harness'
import type { AgentKind, Pane } from '#shared/state'
import { neighbours } from '../neighbours.ts'

export type ProgramId = 'claude' | 'codex' | 'shell' | 'opencode'

export interface Program {
  id: ProgramId
  label: string
  icon: IconName
  kind: AgentKind
}

/** What a terminal pane can be switched to, in the order of the picker. */
export const PROGRAMS: readonly Program[] = [
  { id: 'claude', label: 'Claude', icon: 'claude', kind: 'claude' },
  { id: 'codex', label: 'Codex', icon: 'codex', kind: 'codex' },
  { id: 'shell', label: 'Терминал', icon: 'terminal', kind: 'shell' },
  { id: 'opencode', label: 'OpenCode', icon: 'opencode', kind: 'custom' },
]

/** The program of a pane that can be set up; nothing for shells and other commands. */
export function programOf(pane: Pane): Program | undefined {
  const harness = harnessOf(pane)
  return harness && PROGRAMS.find(({ id }) => id === harness)
}

const FULL_RIGHTS = 'bypassPermissions'

/** Program, model and effort as short as they fit beside a menu entry. */
export function agentLabel(pane: Pane, program: Program): string {
  if (program.id === 'opencode') {
    return pane.permissionMode === FULL_RIGHTS ? 'opencode · без спроса' : 'opencode'
  }
  const model = neighbours.agentOptions?.modelLabel(pane.agent, pane.model) ?? ''
  return [program.label.toLowerCase(), model.toLowerCase(), pane.effort].filter(Boolean).join('·')
}

const PROVIDERS: Partial<Record<string, string>> = { claude: 'Claude', codex: 'Codex', opencode: 'OpenCode' }

export const providerLabel = (provider: string): string => PROVIDERS[provider] ?? 'Другой CLI'
