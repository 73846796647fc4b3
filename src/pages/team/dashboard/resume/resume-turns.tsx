import { useEffect, useState } from 'react'
import { plural } from '#pages/kit/format'
import { Button, tip } from '#pages/kit/ui'
import { gotoPane, useStore } from '#pages/model/workspaces'
import type { TurnOffer } from '#shared/programs/harness'
import { PaneGlyph } from '../marks.tsx'
import './resume-turns.css'
import { fmtWhen } from './when.ts'

const MAX_PANES = 6

function useTurnOffers(): readonly TurnOffer[] {
  const [offers, setOffers] = useState<readonly TurnOffer[]>([])
  useEffect(() => {
    let told = false
    const end = yelto.onTurnOffers((now) => {
      told = true
      setOffers(now)
    })
    // An event is newer than the answer that it overtook.
    yelto
      .turnOffers()
      .then((now) => told || setOffers(now))
      .catch((error) => console.error('[resume-turns]', error))
    return () => {
      told = true
      end?.()
    }
  }, [])
  return offers
}

/** Asks after a restart whether the agents whose turns it cut off shall go on. */
export function ResumeTurns() {
  const offers = useTurnOffers()
  const workspaces = useStore((state) => state.workspaces)
  const [busy, setBusy] = useState(false)

  const rows = offers.flatMap(({ paneId, at }) => {
    const workspace = workspaces.find(({ archived, panes }) => !archived && panes.some(({ id }) => id === paneId))
    const pane = workspace?.panes.find(({ id }) => id === paneId)
    return workspace && pane ? [{ at, workspace, pane }] : []
  })
  if (rows.length === 0) return null

  const resume = async () => {
    setBusy(true)
    try {
      await yelto.turnResume(rows.map(({ pane }) => pane.id))
    } catch (error) {
      console.error('[resume-turns]', error)
    } finally {
      setBusy(false)
    }
  }

  return (
    <section className="resume-turns" aria-label="Прерванная работа">
      <header>
        <span>Работа прервалась</span>
        <time>{fmtWhen(Math.max(...rows.map(({ at }) => at)))}</time>
      </header>
      <h2>
        Когда приложение закрылось, агенты работали в {rows.length}{' '}
        {plural(rows.length, 'панели', 'панелях', 'панелях')}
      </h2>
      <div className="resume-panes">
        {rows.slice(0, MAX_PANES).map(({ workspace, pane }) => (
          <button type="button" key={pane.id} {...tip('К панели')} onClick={() => gotoPane(workspace.id, pane.id)}>
            <PaneGlyph pane={pane} />
            <span>{pane.title}</span>
            <small>{workspace.name}</small>
          </button>
        ))}
        {rows.length > MAX_PANES && <span>+{rows.length - MAX_PANES}</span>}
      </div>
      <footer>
        <Button kind="primary" disabled={busy} onClick={resume} {...tip('Каждой панели уйдёт «Продолжай»')}>
          {busy ? 'Продолжаю…' : rows.length === 1 ? 'Продолжить' : 'Продолжить все'}
        </Button>
        <Button disabled={busy} onClick={() => void yelto.turnDismiss()}>
          Не надо
        </Button>
      </footer>
    </section>
  )
}
