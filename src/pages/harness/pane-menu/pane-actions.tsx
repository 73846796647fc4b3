import { type MenuItem, showOverPage } from '#pages/kit/ui'
import { isPaneRuntimeStale, usePaneRuntimeStore } from '#pages/model/pane-runtime'
import type { Pane, Workspace } from '#shared/state'
import { agentLabel, agentTooltip, type Program, programOf } from './agent-label.ts'
import { PaneAgentPopover } from './agent-popover.tsx'

/** The menu gives the focus back to its button before an entry runs: what the entry opens belongs there too. */
function anchorFor(paneId: string): Element {
  const focused = document.activeElement
  const frame = document.querySelector(`[data-pane-id="${CSS.escape(paneId)}"]`)
  return focused?.closest('[data-pane-id]') ? focused : (frame ?? document.body)
}

function openAgentPopover(workspaceId: string, paneId: string): void {
  const at = anchorFor(paneId)
  showOverPage((close) => <PaneAgentPopover workspaceId={workspaceId} paneId={paneId} at={at} onClose={close} />)
}

function agentItem(workspaceId: string, pane: Pane, program: Program): MenuItem {
  const runtime = usePaneRuntimeStore.getState().runtime[pane.id]
  const stale = program.id !== 'opencode' && isPaneRuntimeStale(runtime, pane)
  return {
    label: program.id === 'opencode' ? 'Агент и права' : 'Модель и усилия',
    icon: program.icon,
    hint: agentLabel(pane, program) + (stale ? ' ⚡' : ''),
    tooltip: agentTooltip(pane, program, stale ? runtime : undefined),
    run: () => openAgentPopover(workspaceId, pane.id),
  }
}

/** What a pane's menu offers for its agent program. */
export function agentItems({ id }: Workspace, pane: Pane): MenuItem[] {
  const program = programOf(pane)
  return program ? [agentItem(id, pane, program)] : []
}
