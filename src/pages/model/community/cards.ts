import { computeRects, layoutFromPanes } from '#pages/model/layout'
import { useAgentStatusStore } from '#pages/model/statuses'
import type { PaneShare } from '#shared/online/community'
import { programOptions } from '#shared/programs/harness'
import type { WorkCard } from '#shared/secrets'
import type { Pane, Workspace } from '#shared/window/state'

// What others may see of the user's work: no code, no paths and no output. The main process hides secrets in these texts and
// cuts them only then: it would not recognise half of one.

const MOST_PANES = 16
/** Panes are laid out in whole pixels, so the area is large enough for three decimals. */
const AREA = 1000

const KIND: Readonly<Partial<Record<string, string>>> = {
  claude: 'claude',
  codex: 'codex',
  shell: 'shell',
  browser: 'browser',
}

export const AGENT_LABEL: Readonly<Record<string, string>> = {
  ...Object.fromEntries(programOptions('inMenus').map(({ value, label }) => [value, label])),
  shell: 'Терминал',
  browser: 'Браузер',
  other: 'Панель',
}

export const STATUS_LABEL: Readonly<Record<string, string>> = {
  working: 'работает',
  waiting: 'ждёт',
  idle: 'свободен',
  asleep: 'спит',
}

const kindOf = ({ agent }: Pane): string => KIND[agent] ?? 'other'
const statusOf = ({ id }: Pane): string => useAgentStatusStore.getState().statuses[id]?.status ?? 'idle'

/** A pane on the card of a room. */
export const paneShare = (pane: Pane): PaneShare => ({
  title: pane.title || 'Панель',
  agent: kindOf(pane),
  status: statusOf(pane),
  host: 'device',
})

function layoutOf({ layout }: Workspace, panes: readonly Pane[]): WorkCard['layout'] {
  const tree = layout ?? layoutFromPanes(panes.map(({ id }) => id))
  return computeRects(tree, AREA, AREA, 0).panes.map(({ paneId, x, y, w, h }) => ({
    x: x / AREA,
    y: y / AREA,
    w: w / AREA,
    h: h / AREA,
    kind: panes.find(({ id }) => id === paneId)?.agent ?? 'terminal',
  }))
}

interface Words {
  /** A name to show in place of the workspace's. */
  alias?: string
  note?: string
}

/** A workspace on the card of a message. */
export function workCard(workspace: Workspace, { alias, note }: Words = {}): WorkCard {
  const panes = workspace.panes.slice(0, MOST_PANES)
  return {
    project: alias || workspace.name || 'Проект',
    emoji: workspace.emoji || undefined,
    agents: panes.map((pane) => ({
      kind: kindOf(pane),
      status: statusOf(pane),
      title: pane.title ?? '',
    })),
    layout: layoutOf(workspace, panes),
    note: note || undefined,
  }
}
