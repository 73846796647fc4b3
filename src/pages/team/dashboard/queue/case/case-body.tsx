import { Button, tip, useMoment } from '#pages/kit/ui'
import { goto, lastMsg, mark, skip } from '../actions.ts'
import { MediaList } from '../media/media-list.tsx'
import { changeKey } from '../order.ts'
import type { PaneRow } from '../service/records.ts'
import { useQueue } from '../state.ts'
import { Bar, GoalBar } from './bars.tsx'
import { Composer } from './composer.tsx'
import { Decision } from './decision.tsx'
import './case.css'

const OPENED_MS = 1800

/** Leads to the pane behind a row, and says for a moment that it did: it may be in another window. */
export function OpenButton({ row, label }: { row: PaneRow; label: string }) {
  const [opened, setOpened] = useMoment<boolean>(OPENED_MS)
  return <Button onClick={() => setOpened(goto(row))}>{opened ? 'Открыто' : label}</Button>
}

function LastMessage({ row }: { row: PaneRow }) {
  const open = useQueue(({ msgOpen }) => msgOpen.has(row.id))
  const message = useQueue(({ msgs }) => msgs[changeKey(row)] ?? 'читаю сессию…')
  return (
    <div className="queue-last">
      <Button kind="link" aria-expanded={open} onClick={() => void lastMsg(row)}>
        <span aria-hidden>{open ? '▾' : '▸'}</span> что написал агент
      </Button>
      {open && <pre>{message}</pre>}
    </div>
  )
}

interface CaseBodyProps {
  row: PaneRow
  /** Of the case, in words: what stands after its title. */
  about: string
  /** Another case follows, to which the user may skip. */
  skippable?: boolean
  /** In the list of further cases, where pictures stand within the text. */
  inline?: boolean
}

/** Everything about a case but its headline, and all that can be done with it. */
export function CaseBody({ row, about, skippable, inline }: CaseBodyProps) {
  const { why, compass, grow, title, closed } = row
  return (
    <div className="queue-body">
      {why && <p>{why}</p>}
      {compass && <GoalBar compass={compass} />}
      {!grow && (
        <div className="queue-progress">
          <Bar row={row} />
          <small className="ui-label">{[title, about].filter(Boolean).join(' · ')}</small>
        </div>
      )}
      {inline && <MediaList row={row} inline />}
      <Decision row={row} />
      <LastMessage row={row} />
      <Composer row={row} />
      <div className="queue-actions">
        {!grow && <OpenButton row={row} label={closed ? 'Вернуть в работу' : 'Открыть панель'} />}
        <Button onClick={() => void mark(row, 'done')}>Сделал</Button>
        <Button onClick={() => void mark(row, 'later')}>Позже</Button>
        {skippable && (
          <Button
            kind="quiet"
            icon="arrow-right"
            onClick={() => skip(row)}
            {...tip('Сейчас не хочу — покажи следующее')}
          >
            Другое
          </Button>
        )}
      </div>
    </div>
  )
}
