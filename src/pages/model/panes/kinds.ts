import type { IconName } from '#pages/kit/icons'
import { HARNESS_CAPS, type HarnessId, harnessOf, programsWith } from '#shared/programs/harness'
import type { AgentKind, Pane } from '#shared/window/state'

export interface PaneKind {
  label: string
  icon: IconName
  color: string
  /** Holds no conversation: such panes are neither dragged nor dropped on. */
  fixed?: true
  /** Draws one bar for itself and the frame. */
  ownBar?: true
  /** Shown by a native view above the page, which no animation of the page can move. */
  native?: true
}

const row = (label: string, icon: IconName, color: string, more?: Partial<PaneKind>): PaneKind => ({
  label,
  icon,
  color,
  ...more,
})

/** In the order in which they are offered. */
export const PANE_KINDS: Readonly<Record<AgentKind, PaneKind>> = {
  claude: row(HARNESS_CAPS.claude.short, 'claude', 'var(--claude)'),
  codex: row(HARNESS_CAPS.codex.short, 'codex', 'var(--codex)'),
  shell: row('Терминал', 'terminal', 'var(--ink-2)'),
  custom: row('Терминал', 'terminal', 'var(--ink-2)'),
  browser: row('Браузер', 'browser', 'var(--accent-2)', { fixed: true, ownBar: true, native: true }),
  files: row('Файлы', 'folder', 'var(--ink-2)'),
  phone: row('Телефон', 'phone', 'var(--accent-2)', { fixed: true }),
  media: row('Медиа', 'image', 'var(--accent-2)', { fixed: true }),
  community: row('Чат и игры', 'send', 'var(--accent-2)', { fixed: true }),
}

/** A custom pane that runs one of these programs is shown as a kind of its own. */
const PROGRAM_KINDS = new Map<HarnessId | undefined, PaneKind>(
  programsWith('inMenus').map((id) => [id, row(HARNESS_CAPS[id].short, HARNESS_CAPS[id].icon, 'var(--ink-2)')]),
)

/** How the pane is shown wherever panes are named. One that a newer version made keeps its place until that is back. */
export const kindOf = (pane: Pane): PaneKind =>
  (pane.agent === 'custom' && PROGRAM_KINDS.get(harnessOf(pane))) ||
  (PANE_KINDS[pane.agent] ?? row(pane.agent, 'grid', 'var(--ink-2)', { fixed: true }))

/** Whether the pane draws one bar for itself and the frame around it. */
export const hasOwnBar = (pane: Pane): boolean => kindOf(pane).ownBar === true

export const isNative = (pane: Pane): boolean => kindOf(pane).native === true
