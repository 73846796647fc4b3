import { plural } from '#shared/base'
import type { SkillReach } from '#shared/library/items'
import { HARNESS_CAPS, programCan } from '#shared/programs/harness'
import type { Pane, Workspace } from '#shared/window/state'

export const EVERYWHERE: SkillReach = { mode: 'everywhere', workspaceIds: [], paneIds: [] }

/** The agent programs that a reach holds for. */
export const agentLabel = ({ agent }: Pane): string | undefined =>
  programCan(agent, 'skillsReach') ? HARNESS_CAPS[agent].short : undefined

export function reachSummary(reach?: SkillReach): string {
  if (reach?.mode !== 'selected') return 'Везде'
  const { workspaceIds, paneIds } = reach
  const parts = [
    workspaceIds.length &&
      `${workspaceIds.length} ${plural(workspaceIds.length, 'воркспейс', 'воркспейса', 'воркспейсов')}`,
    paneIds.length && `${paneIds.length} ${plural(paneIds.length, 'терминал', 'терминала', 'терминалов')}`,
  ]
  return parts.filter(Boolean).join(' · ') || 'Нигде'
}

/** Without the workspaces and panes that are gone: the skill works in none of them. */
export const presentReach = (reach: SkillReach, workspaces: readonly Workspace[]): SkillReach => ({
  ...reach,
  workspaceIds: reach.workspaceIds.filter((id) => workspaces.some((workspace) => workspace.id === id)),
  paneIds: reach.paneIds.filter((id) => workspaces.some(({ panes }) => panes.some((pane) => pane.id === id))),
})

export const toggled = (ids: readonly string[], id: string): string[] =>
  ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id]

/** A chosen workspace stands for all its panes. */
export function selectedReach(
  workspaceIds: readonly string[],
  paneIds: readonly string[],
  workspaces: readonly Workspace[],
): SkillReach {
  const covered = new Set(
    workspaces.filter(({ id }) => workspaceIds.includes(id)).flatMap(({ panes }) => panes.map(({ id }) => id)),
  )
  return { mode: 'selected', workspaceIds: [...workspaceIds], paneIds: paneIds.filter((id) => !covered.has(id)) }
}
