import { fmtSince } from '#pages/kit/format'
import { AIMED_CLICKS_ONLY, ListRest, tip, useClock } from '#pages/kit/ui'
import { type Activity, AgentStatusIcon, useActivityTexts, useAgentActivity } from '#pages/model/statuses'
import { gotoPane } from '#pages/model/workspaces'
import type { AgentStatus } from '#shared/programs/harness'
import { PaneGlyph } from '../marks.tsx'

const MAX_NOW = 8
/** For so long a finished agent stays in the list. */
const IDLE_TTL_MS = 60 * 60_000
const TICK_MS = 30_000

interface RowTexts {
  action: string
  /** What follows the workspace's name; both are empty when unknown. */
  meta(elapsed: string, answer: string): string[]
}

const ROWS: Readonly<Record<AgentStatus, RowTexts>> = {
  waiting: { action: 'Ответить →', meta: (_, answer) => [answer || 'ждёт ответа'] },
  working: { action: 'К панели →', meta: (elapsed) => [elapsed] },
  idle: { action: 'Отчёт →', meta: (elapsed, answer) => [`закончил ${elapsed} назад`, answer] },
}

function ActivityRow({ entry: { workspace, pane, status, since }, text }: { entry: Activity; text?: string }) {
  const { action, meta } = ROWS[status]
  const parts = [workspace.name, ...meta(fmtSince(since), text ? `«${text}»` : '')]
  return (
    <button type="button" data-status={status} {...(text && tip(text))} onClick={() => gotoPane(workspace.id, pane.id)}>
      <AgentStatusIcon status={status} size={14} />
      <PaneGlyph pane={pane} />
      <b className="ui-label">{pane.title}</b>
      <span className="dash-meta ui-label">{parts.filter(Boolean).join(' · ')}</span>
      <span className="dash-action">{action}</span>
    </button>
  )
}

export function ActivityList() {
  useClock(TICK_MS)
  const listed = useAgentActivity().filter(({ status, since }) => status !== 'idle' || Date.now() - since < IDLE_TTL_MS)
  const shown = listed.slice(0, MAX_NOW)
  const texts = useActivityTexts(shown)
  if (shown.length === 0) return null
  return (
    <section aria-label="Активность агентов">
      <h2 className="dash-label">Активность агентов</h2>
      <div className="dash-activity" {...AIMED_CLICKS_ONLY}>
        {shown.map((entry) => (
          <ActivityRow key={entry.pane.id} entry={entry} text={texts[entry.pane.id]} />
        ))}
      </div>
      <ListRest count={listed.length - shown.length} />
    </section>
  )
}
