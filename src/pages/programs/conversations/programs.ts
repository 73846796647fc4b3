import type { IconName } from '#pages/kit/icons'
import { harnessOf } from '#shared/programs/harness'
import type { LaunchPatch, ProviderId, ProviderProbe } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'

interface Provider {
  label: string
  /** The kind of pane that runs it. */
  agent: LaunchPatch['agent']
  icon: IconName
  color: string
  /** Each further account keeps its sessions apart, and finds no others. */
  storePerAccount?: true
}

export const PROVIDERS: Readonly<Record<ProviderId, Provider>> = {
  claude: { label: 'Claude', agent: 'claude', icon: 'claude', color: 'var(--claude)' },
  codex: { label: 'Codex', agent: 'codex', icon: 'codex', color: 'var(--codex)', storePerAccount: true },
  opencode: { label: 'OpenCode', agent: 'custom', icon: 'opencode', color: 'var(--text-dim)' },
  generic: { label: 'Другой CLI', agent: 'custom', icon: 'prompt', color: 'var(--text-dim)' },
}

export const providerLabel = (provider: ProviderId): string => PROVIDERS[provider].label

/** Nothing for a pane that holds no conversation, such as a shell. */
export function providerOfPane(pane: Pick<Pane, 'agent' | 'customCommand' | 'engineId'>): ProviderId | undefined {
  if (pane.agent === 'claude' || pane.agent === 'codex') return pane.agent
  if (pane.agent !== 'custom') return undefined
  return harnessOf(pane) === 'opencode' ? 'opencode' : 'generic'
}

const canOpenAsTarget = ({ available, caps }: ProviderProbe): boolean =>
  available && caps.level !== 'digest' && caps.canRead && caps.canWrite

/** What nearly everybody has; offered until the programs have been probed. */
const LIKELY_TARGETS: Partial<Record<ProviderId, ProviderId[]>> = { claude: ['codex'], codex: ['claude'] }

/** The other programs in which a conversation can go on with its whole history. */
export function handoffTargets(probes: readonly ProviderProbe[], from: ProviderId): ProviderId[] {
  if (probes.length === 0) return LIKELY_TARGETS[from] ?? []
  return probes.filter((probe) => probe.provider !== from && canOpenAsTarget(probe)).map(({ provider }) => provider)
}
