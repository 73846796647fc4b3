import { Icon } from '#pages/kit/icons'
import { Button, tip } from '#pages/kit/ui'
import { openTask } from './actions.ts'
import { keep } from './kept.ts'
import type { MorningData, MorningTask } from './service/records.ts'
import { setQueue, useQueue } from './state.ts'
import './morning-brief.css'

const M_LABEL: Readonly<Record<string, string | undefined>> = {
  you: 'ваш ход',
  wait: 'ждём',
  done: 'готово',
  agent: 'агент работает',
}

const TITLE = 'На чём вы остановились'

function Tile({ task }: { task: MorningTask }) {
  const { working, closed, project, title, where, next } = task
  const state = working && task.state !== 'done' ? 'agent' : task.state
  return (
    <button
      type="button"
      className="queue-tile"
      data-state={state}
      onClick={() => void openTask(task)}
      {...tip(closed ? 'Терминал закрыт: сессия откроется заново' : 'Открыть панель')}
    >
      <small>
        <span className="ui-label">{project}</span>
        <span className="queue-tile-state">
          {closed && <i className="queue-ring" />}
          {M_LABEL[state]}
        </span>
      </small>
      <b>{title}</b>
      {where && <span>{where}</span>}
      {state !== 'done' && next && (
        <span className="queue-tile-next">
          <Icon name="arrow-right" size={12} />
          {next}
        </span>
      )}
    </button>
  )
}

/** Where the user left off, told once a day. */
export function MorningBrief({ brief }: { brief: MorningData }) {
  const { id, since, until, goal, summary, first, tasks } = brief
  const folded = useQueue(({ morningHidden }) => morningHidden === id)
  const period = `${since} → ${until}`
  function hide(on: boolean) {
    const morningHidden = on ? id : ''
    setQueue({ morningHidden })
    keep('morning-hidden', morningHidden)
  }

  if (folded) {
    return (
      <button type="button" className="queue-brief-folded" onClick={() => hide(false)}>
        <b>{TITLE}</b>
        <small className="queue-brief-period">{period}</small>
        <span>показать</span>
      </button>
    )
  }
  return (
    <section className="queue-brief" aria-label={TITLE}>
      <header>
        <b>{TITLE}</b>
        <small className="queue-brief-period">{period}</small>
        <Button kind="quiet" size="small" onClick={() => hide(true)}>
          Скрыть
        </Button>
      </header>
      <h2>{goal}</h2>
      {summary && <p>{summary}</p>}
      {first && (
        <p className="queue-brief-first">
          <span>Начните с</span> {first}
        </p>
      )}
      <div className="queue-tiles">
        {tasks.map((task) => (
          <Tile key={task.id} task={task} />
        ))}
      </div>
    </section>
  )
}
