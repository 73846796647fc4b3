import type { IconName } from '#pages/kit/icons'
import type { Page } from '#pages/model/parts'
import { harnessOf } from '#shared/harness'
import { type AgentKind, isTerminalKind, type Pane } from '#shared/state'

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
  claude: row('Claude', 'claude', 'var(--claude)'),
  codex: row('Codex', 'codex', 'var(--codex)'),
  shell: row('Терминал', 'terminal', 'var(--ink-2)'),
  custom: row('Терминал', 'terminal', 'var(--ink-2)'),
  browser: row('Браузер', 'browser', 'var(--accent-2)', { fixed: true, ownBar: true, native: true }),
  files: row('Файлы', 'folder', 'var(--ink-2)'),
  media: row('Медиа', 'image', 'var(--accent-2)', { fixed: true }),
  phone: row('Телефон', 'phone', 'var(--accent-2)', { fixed: true }),
  community: row('Чат', 'send', 'var(--accent-2)', { fixed: true }),
}

/** A custom pane that runs OpenCode is shown as a kind of its own. */
const OPENCODE_KIND: PaneKind = row('OpenCode', 'opencode', 'var(--ink-2)')

/** How the pane is shown wherever panes are named. One that a newer version made keeps its place until that is back. */
export const kindOf = (pane: Pane): PaneKind =>
  pane.agent === 'custom' && harnessOf(pane) === 'opencode'
    ? OPENCODE_KIND
    : (PANE_KINDS[pane.agent] ?? row(pane.agent, 'grid', 'var(--ink-2)', { fixed: true }))

export const paneBody = ({ paneBodies }: Page, kind: AgentKind) => (isTerminalKind(kind) ? undefined : paneBodies[kind])

/** Whether the pane draws one bar for itself and the frame around it. */
export const hasOwnBar = (page: Page, pane: Pane): boolean =>
  kindOf(pane).ownBar === true && paneBody(page, pane.agent) !== undefined

/** The kinds that a user can add; a custom pane needs a command first. */
export const offeredKinds = (page: Page): AgentKind[] =>
  (Object.keys(PANE_KINDS) as AgentKind[]).filter((kind) =>
    isTerminalKind(kind) ? kind !== 'custom' : paneBody(page, kind),
  )

export const isNative = (pane: Pane): boolean => kindOf(pane).native === true
