import type { IconName } from '#pages/kit/icons'
import { PANE_KINDS } from '#pages/model/panes'
import { HARNESS_CAPS } from '#shared/programs/harness'
import {
  agentForProvider,
  type LaunchPatch,
  PROVIDER_IDS,
  type ProviderId,
  type ProviderProbe,
} from '#shared/programs/sessions'

interface Provider {
  label: string
  /** The kind of pane that runs it. */
  agent: LaunchPatch['agent']
  icon: IconName
  color: string
}

function rowOf(provider: ProviderId): Provider {
  const { short: label, icon } = HARNESS_CAPS[provider]
  const agent = agentForProvider(provider)
  const color = agent === 'custom' ? 'var(--text-dim)' : PANE_KINDS[agent].color
  return { label, agent, icon, color }
}

export const PROVIDERS = Object.fromEntries(PROVIDER_IDS.map((id) => [id, rowOf(id)])) as Readonly<
  Record<ProviderId, Provider>
>

export const providerLabel = (provider: ProviderId): string => PROVIDERS[provider].label

const canOpenAsTarget = ({ available, caps }: ProviderProbe): boolean =>
  available && caps.level !== 'digest' && caps.canRead && caps.canWrite

/** What nearly everybody has; offered until the programs have been probed. */
const LIKELY_TARGETS: Partial<Record<ProviderId, ProviderId[]>> = { claude: ['codex'], codex: ['claude'] }

/** The other programs in which a conversation can go on with its whole history. */
export function handoffTargets(probes: readonly ProviderProbe[], from: ProviderId): ProviderId[] {
  if (probes.length === 0) return LIKELY_TARGETS[from] ?? []
  return probes.filter((probe) => probe.provider !== from && canOpenAsTarget(probe)).map(({ provider }) => provider)
}
