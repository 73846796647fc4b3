import { WAITS_FOR_AGENT } from '#pages/kit/keyboard'
import { IconButton, Spinner, tip } from '#pages/kit/ui'
import { useYeltBar } from './bar.ts'
import { openYeltChat, useYeltChat, yeltBusy } from './store.ts'

/** Stands for the dock while that is hidden and there is something to see. */
export function YeltPill() {
  const state = useYeltChat()
  const boxes = useYeltBar(({ shown }) => shown)
  const { run } = state
  const news = yeltBusy(state) || run?.awaitingConfirm || (run?.finishedAt !== undefined && !run.acked)
  return news && boxes === 0 ? <Pill /> : null
}

function Pill() {
  const state = useYeltChat()
  const { run, thinking, openChat, cancel, ack } = state
  const busy = yeltBusy(state)
  const waits = run?.awaitingConfirm
  const ended = run?.error ? ('error' as const) : ('done' as const)
  const sign = ended === 'error' ? '✕' : '✓'
  return (
    <div className="yelt-pill" role="status" data-look={busy ? 'busy' : ended} {...WAITS_FOR_AGENT}>
      <button
        type="button"
        className="yelt-pill-open"
        onClick={() => {
          if (run) openChat(run.chatId)
          openYeltChat()
        }}
        {...tip('Открыть YeltoAgent')}
      >
        <span aria-hidden>🧭</span>
        {busy ? <Spinner /> : <span>{waits ? '?' : sign}</span>}
        <span className="yelt-pill-text">{thinking ? 'разбираю команду…' : run?.lastText}</span>
        {busy && run && run.steps > 0 && <small>{run.steps}</small>}
      </button>
      {busy || waits ? (
        <IconButton icon="stop" label={busy ? 'Остановить' : 'Отменить план'} onClick={cancel} />
      ) : (
        <IconButton icon="close" label="Скрыть" onClick={ack} />
      )}
    </div>
  )
}
