import { Button, tip } from '#pages/kit/ui'
import { CaseBody } from './case/case-body.tsx'
import { isOld, sinceText } from './order.ts'
import type { PaneRow } from './service/records.ts'
import { setQueue, switchMark, useQueue } from './state.ts'

const QUEUE_SHOWN = 6

/** "3 из 5"; nothing for a case without steps. */
export const stepsText = ({ total_n, done_n }: PaneRow): string => (total_n ? `${done_n} из ${total_n}` : '')

function QueueRow({ row }: { row: PaneRow }) {
  const { id, kind, kind_ru, ask, closed, ws, minutes, age_h } = row
  const key = `q${id}`
  const open = useQueue((state) => state.open.has(key))
  function flip() {
    switchMark('open', key)
    if (!open) setQueue({ focusWant: id })
  }
  return (
    <div className="queue-row" data-kind={kind} data-old={isOld(row) || undefined}>
      <button type="button" aria-expanded={open} onClick={flip}>
        <span className="queue-kind">{kind_ru}</span>
        <span className="ui-label">{ask}</span>
        <small>
          {closed && <i className="queue-ring" {...tip('терминал закрыт')} />}
          {ws} · {minutes} мин
        </small>
      </button>
      {open && <CaseBody row={row} inline about={[stepsText(row), sinceText(age_h)].filter(Boolean).join(' · ')} />}
    </div>
  )
}

/** The cases after the current one. */
export function NextList({ rows }: { rows: readonly PaneRow[] }) {
  const all = useQueue(({ queueAll }) => queueAll)
  const shown = all ? rows : rows.slice(0, QUEUE_SHOWN)
  const hidden = rows.length - shown.length
  return (
    <div className="queue-next">
      <h3>Дальше</h3>
      {shown.map((row) => (
        <QueueRow key={row.id} row={row} />
      ))}
      {hidden > 0 && (
        <Button kind="quiet" size="small" onClick={() => setQueue({ queueAll: true })}>
          ещё {hidden}
        </Button>
      )}
    </div>
  )
}
