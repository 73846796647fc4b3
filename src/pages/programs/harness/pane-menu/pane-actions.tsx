import { relTime } from '#pages/kit/format'
import { type MenuItem, showOverPage } from '#pages/kit/ui'
import { isPaneRuntimeStale, usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { providerLabel, useSessionStore } from '#pages/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import type { Pane, Workspace } from '#shared/window/state'
import { agentLabel, agentTooltip, type Program, programOf } from './agent-label.ts'
import { PaneAgentPopover } from './agent-popover.tsx'

/** The menu gives the focus back to its button before an entry runs: what the entry opens belongs there too. */
function anchorFor(paneId: string): Element {
  const focused = document.activeElement
  const frame = document.querySelector(`[data-pane-id="${CSS.escape(paneId)}"]`)
  return focused?.closest('[data-pane-id]') ? focused : (frame ?? document.body)
}

let closeAgentPopover = () => {}

function openAgentPopover(workspaceId: string, paneId: string, initialTarget?: ProviderId): void {
  const at = anchorFor(paneId)
  // A press on the menu's button, where it is anchored, leaves it open.
  closeAgentPopover()
  closeAgentPopover = showOverPage((close) => (
    <PaneAgentPopover workspaceId={workspaceId} paneId={paneId} at={at} initialTarget={initialTarget} onClose={close} />
  ))
}

function agentItem(workspaceId: string, pane: Pane, program: Program): MenuItem {
  const runtime = usePaneRuntimeStore.getState().runtime[pane.id]
  const stale = program.model && isPaneRuntimeStale(runtime, pane)
  return {
    label: program.model ? 'Модель и усилия' : 'Агент и права',
    icon: program.icon,
    hint: agentLabel(pane, program) + (stale ? ' ⚡' : ''),
    tooltip: agentTooltip(pane, program, stale ? runtime : undefined),
    run: () => openAgentPopover(workspaceId, pane.id),
  }
}

/** For a conversation that several programs hold: leads back to the one that had it last. */
function wayBackItems(workspaceId: string, pane: Pane, program: Program): MenuItem[] {
  const links = useSessionStore.getState().links[pane.conversationId ?? '']?.links ?? []
  if (links.length < 2) return []
  const [back] = links
    .filter(({ provider, state }) => provider !== program.id && provider !== 'generic' && state !== 'missing')
    .sort((a, b) => (b.lastSeenMtime ?? 0) - (a.lastSeenMtime ?? 0))
  const tooltip = [
    `Беседа живёт в ${links.length} CLI:`,
    ...links.map(({ provider, lastSeenMtime: seen }) => providerLabel(provider) + (seen ? ` — ${relTime(seen)}` : '')),
    ...(back ? ['', `Клик — вернуться в ${providerLabel(back.provider)}`] : []),
  ].join('\n')
  const run = () => openAgentPopover(workspaceId, pane.id, back?.provider)
  return [{ label: 'Беседа открыта в нескольких CLI', icon: 'swap', hint: `⇄ ${links.length}`, tooltip, run }]
}

/** What a pane's menu offers for its agent program. */
export function agentItems({ id }: Workspace, pane: Pane): MenuItem[] {
  const program = programOf(pane)
  return program ? [agentItem(id, pane, program), ...wayBackItems(id, pane, program)] : []
}
