import { setTimeout as pause } from 'node:timers/promises'
import type { Panes } from '../panes.ts'

/** A program needs that long to show that it has begun with what it was given. */
const FIRST_LOOK_MS = 1200
const POLL_MS = 500
const QUIET_MS = 2500
/** Finding out whether the agent program has ended costs a look at all processes. */
const ENDED_AFTER_MS = 10_000
const MARK_LENGTH = 96

const NO_ACCESS =
  'Claude Code недоступен: организация отключила доступ по подписке. Передай исходную задачу Codex через task_assign в том же воркспейсе; не запрашивай API-ключ у человека.'

/** It may have been ended only because it had nothing more to do. */
const NOT_RUNNING = 'Программа панели не запущена, ждать нечего. Что агент успел сделать, покажет pane_output.'

/** It may be a server, which nobody waits for, or what the whole task is about. */
const LEAVES_WORK =
  'Агент закончил ход (idle), но оставил в фоне команду или таймер и потом продолжит сам. Если итог ещё впереди, дождись его: pane_wait с background true. Сайт или сервер не жди.'

type WaitedPane = Pick<
  Panes,
  'isAlive' | 'isStarting' | 'statusOf' | 'awaitsAnswer' | 'leavesWork' | 'buffer' | 'accessDisabled' | 'agentEnded'
>

interface Wait {
  seconds: number
  /** Also for what the agent has left at work, and for its turn after that. */
  background: boolean
  signal: AbortSignal
}

/** Waits until the pane's agent has finished, or asks the human; answers in words for a model. */
export async function waitForPane(panes: WaitedPane, paneId: string, { seconds, background, signal }: Wait) {
  const mark = () => {
    const buffer = panes.buffer(paneId)
    return `${buffer.length}:${buffer.slice(-MARK_LENGTH)}`
  }
  const end = Date.now() + seconds * 1000
  let seen = mark()
  let quiet = 0
  await pause(FIRST_LOOK_MS, undefined, { signal })
  while (Date.now() < end) {
    if (panes.accessDisabled(paneId)) return NO_ACCESS
    if (panes.isStarting(paneId)) quiet = 0
    else if (!panes.isAlive(paneId)) return NOT_RUNNING
    if (panes.awaitsAnswer(paneId)) return 'Агент ждёт ответа человека (waiting)'
    const { status, error } = panes.statusOf(paneId) ?? {}
    const now = mark()
    if (now !== seen) {
      seen = now
      quiet = 0
    } else {
      quiet += POLL_MS
      if (quiet >= QUIET_MS && error) return `Агент остановился на ошибке: ${error}`
      if (quiet >= QUIET_MS && status === 'idle') {
        if (!panes.leavesWork(paneId)) return 'Агент закончил (idle)'
        if (!background) return LEAVES_WORK
      }
      if (quiet >= QUIET_MS && !status) return 'Панель замолчала — похоже, закончила'
      if (quiet % ENDED_AFTER_MS === 0 && (await panes.agentEnded(paneId))) {
        return 'Программа агента завершилась, в панели осталась командная строка'
      }
    }
    await pause(POLL_MS, undefined, { signal })
  }
  return `Не дождался за ${Math.round(seconds)} с — агент всё ещё работает`
}
