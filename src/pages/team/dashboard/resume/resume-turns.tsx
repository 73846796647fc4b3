import { useEffect, useState } from 'react'
import { AIMED_CLICKS_ONLY, Button, tellUser, tellWhy, tip } from '#pages/kit/ui'
import { gotoPane, useStore } from '#pages/model/workspaces'
import { plural } from '#shared/base'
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

/** The open panes that a restart cut off in their turns. */
function useInterrupted() {
  const offers = useTurnOffers()
  const workspaces = useStore((state) => state.workspaces)
  return offers.flatMap(({ paneId, at }) => {
    const workspace = workspaces.find(({ archived, panes }) => !archived && panes.some(({ id }) => id === paneId))
    const pane = workspace?.panes.find(({ id }) => id === paneId)
    return workspace && pane ? [{ at, workspace, pane }] : []
  })
}

const whatHappened = (count: number): string =>
  `Когда приложение закрылось, агенты работали в ${count} ${plural(count, 'панели', 'панелях', 'панелях')}`

/** Whoever leaves his agents to go on must know of those that don't. */
function tellLeft(count: number) {
  const where = `${count} ${plural(count, 'панели', 'панелях', 'панелях')}`
  // An agent that he had started by hand in a terminal is not there any more.
  const advice =
    count === 1
      ? 'Откройте её и напишите агенту сами. Если его там нет, сначала запустите его.'
      : 'Откройте их и напишите агентам сами. Где агента нет, сначала запустите его.'
  return tellUser(`Не удалось продолжить работу в ${where}. ${advice}`)
}

function Answers({ paneIds }: { paneIds: readonly string[] }) {
  const [busy, setBusy] = useState(false)
  const resume = async () => {
    setBusy(true)
    try {
      const left = paneIds.length - (await yelto.turnResume([...paneIds]))
      if (left > 0) void tellLeft(left)
    } catch (error) {
      console.error('[resume-turns]', error)
      tellWhy('Не удалось продолжить')(error)
    } finally {
      setBusy(false)
    }
  }
  return (
    <>
      {/* The question comes by itself, above a workspace in which somebody may be clicking. */}
      <Button
        kind="primary"
        disabled={busy}
        onClick={resume}
        {...AIMED_CLICKS_ONLY}
        {...tip('Каждой панели уйдёт «Продолжай»')}
      >
        {busy ? 'Продолжаю…' : paneIds.length === 1 ? 'Продолжить' : 'Продолжить все'}
      </Button>
      <Button disabled={busy} onClick={() => void yelto.turnDismiss()} {...AIMED_CLICKS_ONLY}>
        Не надо
      </Button>
    </>
  )
}

/** The same question for whoever starts in a workspace and may not see the dashboard all day. */
export function ResumeStrip() {
  const rows = useInterrupted()
  if (rows.length === 0) return null
  return (
    <section className="resume-strip" aria-label="Прерванная работа">
      <span>{whatHappened(rows.length)}</span>
      <Answers paneIds={rows.map(({ pane }) => pane.id)} />
    </section>
  )
}

/** Asks after a restart whether the agents whose turns it cut off shall go on. */
export function ResumeTurns() {
  const rows = useInterrupted()
  if (rows.length === 0) return null
  return (
    <section className="resume-turns" aria-label="Прерванная работа">
      <header>
        <span>Работа прервалась</span>
        <time>{fmtWhen(Math.max(...rows.map(({ at }) => at)))}</time>
      </header>
      <h2>{whatHappened(rows.length)}</h2>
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
        <Answers paneIds={rows.map(({ pane }) => pane.id)} />
      </footer>
    </section>
  )
}
