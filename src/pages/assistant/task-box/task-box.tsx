import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import {
  AIMED_CLICKS_ONLY,
  askUser,
  Badge,
  Button,
  IconButton,
  type Option,
  occluderArea,
  Segmented,
  tip,
} from '#pages/kit/ui'
import { typedIn, useTypedText, withReturned } from '#pages/model/chats'
import { useWorkspaceVisible } from '#pages/model/panes'
import { useStore } from '#pages/model/workspaces'
import { Composer } from '#pages/team/chats'
import type { WorkspaceAgentMode } from '#shared/assistant'
import type { Workspace } from '#shared/window/state'
import { useYeltBar } from '../dock/bar.ts'
import { wsOrigin } from '../flow/packets.ts'
import { liftText } from './lift.ts'
import { LogEntry } from './log-entry.tsx'
import { lastLine, useWsAgent, wsSlot } from './store.ts'
import { useFlights } from './use-flights.ts'
import './task-box.css'

const WARM_MS = 60_000
const MODES: readonly Option<WorkspaceAgentMode>[] = [
  {
    value: 'agent',
    label: 'Через агента',
    title:
      'Через агента: у воркспейса своя сессия YeltoAgent — в ней только ваши запросы и финальные ответы терминалов. Он докладывает, что вернул терминал, и отдаёт следующий шаг.',
  },
  {
    value: 'terminals',
    label: 'Терминалы',
    title:
      'Терминалы: вы работаете в терминалах сами. Истории у YeltoAgent нет — каждый запрос уходит вместе с сутью открытых терминалов, и он решает только, куда отдать.',
  },
]

async function startAnew(workspaceId: string): Promise<void> {
  const losses = 'Лента этого воркспейса исчезнет, ждущие задачи не уйдут, а об отданных он уже не расскажет.'
  const text = `Начать новую сессию YeltoAgent? ${losses}`
  if (await askUser({ text, confirm: 'Начать', danger: true })) await yelto.yeltWsReset(workspaceId)
}

/** The line in which a workspace's own agent takes tasks. */
export function WorkspaceTask({ workspace }: { workspace: Workspace }) {
  const on = useYeltBar((bar) => bar.on[workspace.id])
  const visible = useWorkspaceVisible()
  return on && <TaskBox key={workspace.id} workspace={workspace} visible={visible} />
}

function TaskBox({ workspace: { id, panes }, visible }: { workspace: Workspace; visible: boolean }) {
  const { log, status, unseen } = useWsAgent((state) => wsSlot(state, id))
  const open = useWsAgent((state) => state.open[id] === true)
  const { ensure, submit, setOpen } = useWsAgent.getState()
  const place = `task:${id}`
  const [text, setText] = useTypedText(place)
  const [error, setError] = useState('')
  const sending = useRef(false)
  const warmedAt = useRef(Number.NEGATIVE_INFINITY)
  const box = useRef<HTMLElement>(null)
  const input = useRef<HTMLTextAreaElement>(null)
  const orb = useRef<HTMLSpanElement>(null)
  useFlights(id, log, visible)

  useEffect(() => ensure(id), [id, ensure])
  useEffect(() => (visible ? useYeltBar.getState().show() : setOpen(id, false)), [visible, id, setOpen])

  /** The composer keeps the paths of dropped files in the text. */
  async function send(given: string, source?: 'voice') {
    const task = given.trim()
    if (!task) return
    if (sending.current) {
      // Dictation has taken the text out of the input.
      if (!typedIn(place)) setText(task)
      return
    }
    sending.current = true
    setError('')
    liftText(input.current, orb.current, task)
    setText('')
    const refused = await submit(id, task, source)
    sending.current = false
    if (!refused) return
    setError(refused)
    setText(withReturned(task, typedIn(place)))
  }

  function warm() {
    if (Date.now() - warmedAt.current < WARM_MS) return
    warmedAt.current = Date.now()
    void yelto.yeltWsWarm(id)
  }

  const hasPane = (paneId: string) => panes.some((pane) => pane.id === paneId)
  const showPane = (paneId: string) => useStore.getState().setActivePane(id, paneId)

  if (!visible) return null
  const summary = lastLine(log)
  const waiting = status && status.queued > 0 ? ` (ещё ${status.queued} в очереди)` : ''
  const line = status?.busy
    ? `думаю, куда отдать…${waiting}`
    : (summary?.text ?? 'Пишите задачу — отдам нужному терминалу или подниму новый')
  // A task may wait for its pane for hours, and a pane's answer for the model: both can be stopped as long.
  const isWaiting = status?.waits || log.some((entry) => entry.kind === 'route' && entry.state === 'sending')
  const brain = status && [status.model || status.engine, status.effort].filter(Boolean).join(' · ')
  return (
    <section
      ref={box}
      className="ws-task"
      aria-label="Задача YeltoAgent"
      onFocus={warm}
      data-key-region
      {...YIELDS_KEYBOARD}
    >
      {open && (
        <Log count={log.length}>
          {log.length === 0 && (
            <li data-kind="note">Здесь будет видно, куда YeltoAgent отдал задачу и что ответил терминал.</li>
          )}
          {log.map((entry) => (
            <LogEntry key={entry.id} entry={entry} hasPane={hasPane} onShowPane={showPane} />
          ))}
        </Log>
      )}
      <header>
        <span ref={orb} className="ws-task-orb" data-yelt-origin={wsOrigin(id)} data-busy={status?.busy || undefined} />
        <strong {...(brain && tip(`Думает: ${brain}`))}>YeltoAgent</strong>
        <Segmented
          label="Контекст YeltoAgent"
          value={status?.mode ?? 'agent'}
          options={MODES}
          onChange={(mode) => useWsAgent.getState().setMode(id, mode)}
        />
        <span className="ws-task-line" role="status" data-tone={status?.busy ? 'busy' : summary?.tone} {...tip(line)}>
          {line}
        </span>
        <span className="ws-task-buttons">
          <Button
            kind="quiet"
            size="small"
            aria-pressed={open}
            onClick={() => setOpen(id, !open)}
            {...tip('Лента этого воркспейса: запросы, куда ушли задачи, ответы терминалов')}
          >
            Лента {!open && unseen > 0 && <Badge>{unseen}</Badge>}
          </Button>
          {status?.mode === 'agent' && status.hasSession && (
            <Button
              kind="quiet"
              size="small"
              onClick={() => void startAnew(id)}
              {...AIMED_CLICKS_ONLY}
              {...tip('Начать новую сессию YeltoAgent в этом воркспейсе (прежняя остаётся на диске)')}
            >
              Новая сессия
            </Button>
          )}
          <IconButton
            icon="close"
            aria-label="Скрыть строку YeltoAgent"
            label="Скрыть строку YeltoAgent (вернуть — меню воркспейса)"
            onClick={() => useYeltBar.getState().set(id, false)}
          />
        </span>
      </header>
      <Composer
        compact
        allowWhileBusy
        textareaRef={input}
        busy={status?.busy === true || isWaiting}
        value={text}
        textNow={() => typedIn(place)}
        error={error}
        placeholder="Задача YeltoAgent — уйдёт в нужный терминал…"
        onChange={setText}
        onSend={(task) => send(task)}
        voiceFrom="workspace-start"
        onVoiceSend={(task) => send(task, 'voice')}
        onStop={() => void yelto.yeltWsCancel(id)}
      />
    </section>
  )
}

/** Floats over the panes: terminals that changed their height with each entry would draw themselves anew. */
function Log({ count, children }: { count: number; children: React.ReactNode }) {
  const list = useRef<HTMLUListElement>(null)
  useEffect(() => occluderArea(list.current), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new entry is shown
  useLayoutEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [count])
  return (
    <ul ref={list} className="ws-task-log" role="log" aria-label="Лента YeltoAgent воркспейса">
      {children}
    </ul>
  )
}
