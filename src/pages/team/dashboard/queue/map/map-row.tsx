import { ConfirmButton, tip } from '#pages/kit/ui'
import { closePane } from '../actions.ts'
import { Bar } from '../case/bars.tsx'
import { OpenButton } from '../case/case-body.tsx'
import { Composer } from '../case/composer.tsx'
import { ageText, groupOf, isOld, LABEL } from '../order.ts'
import type { PaneRow } from '../service/records.ts'
import { switchMark, useQueue } from '../state.ts'

const SURE_MS = 3000

const stateOf = ({ state_live, state }: PaneRow) => state_live ?? state

function noteOf(row: PaneRow): string | undefined {
  if (row.replied) return 'ответ ушёл, агент работает'
  return stateOf(row) === 'agent' ? 'агент работает' : row.ask || row.where
}

function Steps({ steps }: PaneRow) {
  const current = steps.findIndex(({ done }) => !done)
  return (
    <ol className="queue-steps">
      {steps.map(({ t, done }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: steps have no other name
        <li key={place} data-done={done || undefined} aria-current={place === current ? 'step' : undefined}>
          {t}
        </li>
      ))}
    </ol>
  )
}

/** A pane in the map of all panes. */
export function MapRow({ row }: { row: PaneRow }) {
  const { id, title, age_h, goal, where, blocker, steps } = row
  const open = useQueue((state) => state.open.has(id))
  return (
    <div className="queue-map-row" data-group={groupOf(row)} data-old={isOld(row) || undefined}>
      <button type="button" aria-expanded={open} onClick={() => switchMark('open', id)} {...tip(LABEL[groupOf(row)])}>
        <i className="queue-dot" data-live={row.state_live === 'agent' || undefined} />
        <b className="ui-label">{title}</b>
        <Bar row={row} />
        <span className="ui-label">{noteOf(row)}</span>
        <small>{ageText(age_h)}</small>
      </button>
      {open && (
        <div className="queue-body">
          {goal && <p>{goal}</p>}
          {where && <p>{where}</p>}
          {blocker && <p className="queue-error">{blocker}</p>}
          {steps.length > 0 && <Steps {...row} />}
          {stateOf(row) !== 'empty' && <Composer row={row} />}
          <div className="queue-actions">
            <OpenButton row={row} label="Открыть" />
            <ConfirmButton
              label="Закрыть панель"
              confirmLabel="Точно закрыть?"
              armedMs={SURE_MS}
              onConfirm={() => void closePane(row)}
            />
          </div>
        </div>
      )}
    </div>
  )
}
