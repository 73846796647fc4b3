import { Button } from '#pages/kit/ui'
import { keepMapOpen } from '../kept.ts'
import { type Group, groupOf, LABEL, ORDER } from '../order.ts'
import type { PaneRow, PanesSnapshot } from '../service/records.ts'
import { setQueue, switchMark, useQueue } from '../state.ts'
import { MapRow } from './map-row.tsx'
import './map.css'

/** So few finished panes are shown without being asked for, when there is nothing else. */
const FEW_DONE = 2

const isDone = (row: PaneRow) => groupOf(row) === 'done'
const rowsOf = (rows: readonly PaneRow[]) => rows.map((row) => <MapRow key={row.id} row={row} />)

function WorkspaceRows({ id, name, panes }: PanesSnapshot['workspaces'][number]) {
  const unfolded = useQueue((state) => state.unfolded.has(id))
  const done = panes.filter(isDone)
  const isAllShown = unfolded || (done.length === panes.length && done.length <= FEW_DONE)
  return (
    <section className="queue-map-card" aria-label={name}>
      <header>
        <b className="ui-label">{name}</b>
        <span>
          {panes.map((row) => (
            <i key={row.id} className="queue-dot" data-group={groupOf(row)} />
          ))}
        </span>
      </header>
      {rowsOf(panes.filter((row) => !isDone(row)))}
      {isAllShown
        ? rowsOf(done)
        : done.length > 0 && (
            <Button kind="quiet" size="small" onClick={() => switchMark('unfolded', id, true)}>
              {done.length} готово
            </Button>
          )}
    </section>
  )
}

export function PaneMap({ workspaces }: PanesSnapshot) {
  const open = useQueue(({ mapOpen }) => mapOpen)
  const rows = workspaces.flatMap(({ panes }) => panes)
  const countOf = (group: Group) => rows.filter((row) => groupOf(row) === group).length
  function flip() {
    setQueue({ mapOpen: !open })
    keepMapOpen(!open)
  }
  return (
    <div className="queue-map">
      <button type="button" className="queue-map-head" aria-expanded={open} onClick={flip}>
        <span aria-hidden>{open ? '▾' : '▸'}</span>
        <b>Все панели · {rows.length}</b>
        {ORDER.filter(countOf).map((group) => (
          <span key={group} className="queue-dotted">
            <i className="queue-dot" data-group={group} />
            {countOf(group)} {LABEL[group]}
          </span>
        ))}
      </button>
      {open && (
        <div className="queue-map-cards">
          {workspaces.map((workspace) => (
            <WorkspaceRows key={workspace.id} {...workspace} />
          ))}
        </div>
      )}
    </div>
  )
}
