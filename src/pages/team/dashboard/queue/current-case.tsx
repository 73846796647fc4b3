import { AIMED_CLICKS_ONLY, Badge, tip } from '#pages/kit/ui'
import { PANE_KINDS } from '#pages/model/panes'
import type { PaneKind } from '#shared/window/state'
import { CaseBody } from './case/case-body.tsx'
import { MediaList } from './media/media-list.tsx'
import { stepsText } from './next-list.tsx'
import { sinceText } from './order.ts'
import type { PaneRow } from './service/records.ts'
import { useQueue } from './state.ts'

function Tags({ row: { kind_ru, ws, agent, closed, minutes, age_h } }: { row: PaneRow }) {
  const kind = PANE_KINDS[agent as PaneKind] as (typeof PANE_KINDS)[PaneKind] | undefined
  return (
    <div className="queue-tags">
      <span className="queue-kind">{kind_ru}</span>
      {ws && (
        <span className="queue-dotted" {...tip(kind?.label ?? agent)}>
          <i className="queue-dot" style={{ background: kind?.color }} />
          {ws}
        </span>
      )}
      {closed && (
        <span {...tip('Терминал закрыт: «Вернуть в работу» откроет сессию заново')}>
          <Badge>терминал закрыт</Badge>
        </span>
      )}
      <span>~{minutes} мин</span>
      <span>{sinceText(age_h)}</span>
    </div>
  )
}

/** The case that the user is to settle now. */
export function CurrentCase({ row, hasNext }: { row: PaneRow; hasNext: boolean }) {
  const wide = useQueue(({ wideMedia }) => wideMedia.has(row.id))
  return (
    // The next case has its buttons in the same places, and one of them may send a message to somebody.
    <article className="queue-case" data-kind={row.kind} data-wide={wide || undefined} {...AIMED_CLICKS_ONLY}>
      <div>
        <Tags row={row} />
        <h3>{row.ask}</h3>
        <CaseBody row={row} about={stepsText(row)} skippable={hasNext} />
      </div>
      <MediaList row={row} />
    </article>
  )
}
