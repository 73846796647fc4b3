import { useEffect, useLayoutEffect, useRef } from 'react'
import { localFormat } from '#pages/kit/format'
import { IconButton } from '#pages/kit/ui'
import { QUEUE_SERVICE } from '#shared/base'
import { runAnew } from './actions.ts'
import { focusAtEnd } from './case/composer.tsx'
import { CurrentCase } from './current-case.tsx'
import { PaneMap } from './map/pane-map.tsx'
import { MorningBrief } from './morning-brief.tsx'
import { NextList } from './next-list.tsx'
import { casesWord, queueOf } from './order.ts'
import { connect } from './service/load.ts'
import type { PaneRow, PanesSnapshot } from './service/records.ts'
import { setQueue, useQueue } from './state.ts'
import './queue.css'

const format = localFormat({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' })

/** How the service is, and whether that is bad news. */
function statusOf(data: PanesSnapshot | undefined, offline: boolean): [text: string, bad?: true] {
  if (!data) return [`нет связи с ${QUEUE_SERVICE.address}`, true]
  if (offline) return ['Пульт не отвечает', true]
  const { running, progress, yelto_ok, updated } = data
  if (running) return [progress?.total ? `разбор ${progress.done}/${progress.total}` : 'разбор…']
  if (!yelto_ok) return ['YeltoSpace не отвечает', true]
  return [updated ? `обновлено ${format(updated)}` : 'ещё не разбирались']
}

function Head({ cases }: { cases: number }) {
  const data = useQueue((state) => state.data)
  const offline = useQueue((state) => state.offline)
  const [status, bad] = statusOf(data, offline)
  return (
    <header className="queue-head">
      {data && cases > 0 && (
        <h2>
          <b>{cases}</b> {casesWord(cases)} · ~{data.minutes} мин
        </h2>
      )}
      <span data-bad={bad}>{status}</span>
      <IconButton
        icon="refresh"
        label="Разобрать панели заново"
        data-running={data?.running || undefined}
        disabled={!data || data.running}
        onClick={() => void runAnew()}
      />
    </header>
  )
}

const Plaque = ({ title, children }: { title: string; children: React.ReactNode }) => (
  <div className="queue-plaque">
    <b>{title}</b>
    <p>{children}</p>
  </div>
)

/** Gives the keyboard to the text box that was asked for, unless the user has gone on to write elsewhere. */
function useFocusWant(panel: React.RefObject<HTMLElement | null>, current: PaneRow | undefined) {
  const want = useQueue(({ focusWant }) => focusWant)
  useEffect(() => {
    if (!want) return
    setQueue({ focusWant: undefined })
    const id = want === 'now' ? current?.id : want
    const boxes = panel.current?.querySelectorAll<HTMLTextAreaElement>('[data-composer]') ?? []
    const box = [...boxes].find(({ dataset }) => dataset.composer === id)
    if (box && !box.readOnly && !document.activeElement?.matches('input, textarea')) focusAtEnd(box)
  }, [want, current, panel])
}

/** The case that comes first, or the one in which the user is writing: no news takes the field from him. */
function useCurrentCase(rows: readonly PaneRow[]): PaneRow | undefined {
  const shown = useRef<string>(undefined)
  const field = document.activeElement
  const isWriting = field instanceof HTMLTextAreaElement && field.value !== '' && field.closest('.queue-case') !== null
  const current = (isWriting && rows.find(({ id }) => id === shown.current)) || rows[0]
  shown.current = current?.id
  return current
}

/** What agents want of the user, one case at a time, and where all of them stand. */
export function QueuePanel({ token, startScript }: { token: string; startScript: string }) {
  const data = useQueue((state) => state.data)
  const offline = useQueue((state) => state.offline)
  const skips = useQueue((state) => state.skips)
  const panel = useRef<HTMLElement>(null)
  useLayoutEffect(() => connect(token), [token])
  const connected = useQueue((state) => state.token === token)

  const rows = data ? queueOf(data, skips) : []
  const current = useCurrentCase(rows)
  const next = rows.filter((row) => row !== current)
  useFocusWant(panel, current)

  // Before that, pictures would be asked for without the token.
  if (!connected) return null
  return (
    <>
      {data?.morning && data.morning.tasks.length > 0 && <MorningBrief brief={data.morning} />}
      <section ref={panel} className="queue" aria-label="Дела агентов">
        <Head cases={current ? next.length + 1 : 0} />
        {!data && !offline && <div className="queue-waiting" />}
        {!data && offline && (
          <Plaque title="Пульт не запущен">
            Запустите <code>{startScript}</code>
          </Plaque>
        )}
        {current && <CurrentCase key={current.id} row={current} hasNext={next.length > 0} />}
        {data && !current && (
          <Plaque title="От вас ничего не ждут">
            {data.yelto_ok ? 'Агенты либо работают, либо всё закрыто' : 'YeltoSpace не отвечает'}
          </Plaque>
        )}
        {next.length > 0 && <NextList rows={next} />}
        {data && <PaneMap {...data} />}
      </section>
    </>
  )
}
