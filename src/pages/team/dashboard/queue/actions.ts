// What the user does with a case. Every change is followed by a look at the queue.

import { setTyped } from '#pages/model/chats'
import { useStore } from '#pages/model/workspaces'
import { mayClosePane } from '#pages/project/git'
import { messageOf } from '#shared/base'
import { keep } from './kept.ts'
import { changeKey } from './order.ts'
import { api, type Query } from './service/api.ts'
import { load } from './service/load.ts'
import type { MorningTask, PaneRow } from './service/records.ts'
import { type ClosedSession, homeWorkspace, restore, showPane } from './sessions.ts'
import { answerTo, foldRow, proposalKey, queueState, setQueue, setText, switchMark } from './state.ts'
import { say } from './toast.tsx'

const REPLY_MS = 90_000
/** Telegram may let a message wait. */
const TELEGRAM_MS = 250_000
const MAX_ERROR = 160

const NO_SERVICE = 'Пульт не отвечает'

/** An answer typed by the user, a proposal for Telegram, an approved proposal, a chosen option. */
type SendMode = 'reply' | 'tg' | 'approve' | 'choice'

function doneText({ title, ws, send: person, grow }: PaneRow, mode: SendMode, closed: boolean): string {
  if (closed) return 'Дело закрыто, агенту ничего не ушло'
  if (mode === 'tg') return `Ушло в Telegram: ${person?.name}`
  if (grow) return mode === 'reply' ? 'Учёл, шаги к цели пересоберутся' : `Агент взялся в «${ws}»: ${title}`
  if (mode === 'reply') return `Ушло в панель «${title}»`
  return `${mode === 'choice' ? 'Выбрано' : 'Одобрено'}, агент в «${title}» делает`
}

async function deliver(token: string, row: PaneRow, text: string, mode: SendMode) {
  if (mode === 'tg') return api(token, '/api/panes/send', { paneId: row.id, text }, TELEGRAM_MS)
  const paneId = row.closed ? await restore(row) : row.id
  const query: Query = {
    paneId,
    text,
    ...(paneId !== row.id && { wait: '1' }),
    ...(row.grow && mode === 'reply' && { note: '1' }),
  }
  return api(token, '/api/panes/reply', query, REPLY_MS)
}

export async function send(row: PaneRow, text: string, mode: SendMode = 'reply'): Promise<void> {
  const { id } = row
  const { token, sending } = queueState()
  if (!text || sending.has(id)) return
  switchMark('sending', id, true)
  setText('errors', id)
  let error: string | undefined
  try {
    const answer = await deliver(token, row, text, mode)
    if (answer.ok) {
      setTyped(answerTo(id), '')
      setText('props', proposalKey(row))
      foldRow(row)
      say(doneText(row, mode, Boolean(answer.closed)))
    } else if (mode === 'tg') error = String(answer.error || 'Telegram не принял сообщение')
    else error = 'Панель не приняла ответ: откройте её и проверьте, что агент ждёт ввода'
  } catch (failure) {
    error = messageOf(failure).slice(0, MAX_ERROR)
  }
  switchMark('sending', id, false)
  setText('errors', id, error)
  // The case's own session has taken the panel's place on the screen.
  if (error && !queueState().token) say(error)
  await load()
  setQueue({ focusWant: error ? id : 'now' })
}

/** Runs a command of the service; false, and the user is told, when it failed. */
async function command(path: string, query?: Query): Promise<boolean> {
  try {
    await api(queueState().token, path, query)
    return true
  } catch {
    say(NO_SERVICE)
    return false
  }
}

export async function mark({ id }: PaneRow, action: 'done' | 'later'): Promise<boolean> {
  const marked = await command('/api/panes/mark', { paneId: id, action })
  if (marked) {
    await load()
    setQueue({ focusWant: 'now' })
  }
  return marked
}

export async function closePane(row: PaneRow): Promise<void> {
  if (!(await mayClosePane(row.id))) return
  if (!(await command('/api/panes/close', { paneId: row.id }))) return
  foldRow(row)
  await load()
}

export async function runAnew(): Promise<void> {
  if (await command('/api/panes/run')) await load()
}

export function skip(row: PaneRow): void {
  const skips = { ...queueState().skips, [changeKey(row)]: Date.now() }
  setQueue({ skips })
  keep('skip', JSON.stringify(skips))
}

/** As `restore`, and tells the user what came of it. */
async function reopen(session: ClosedSession): Promise<string | undefined> {
  try {
    const paneId = await restore(session)
    say(`Сессия «${session.title}» снова открыта`)
    return paneId
  } catch (failure) {
    say(messageOf(failure))
  }
}

/** Opens the pane behind a case; true when it was there. */
export function goto(row: PaneRow): boolean {
  if (row.closed) void reopen(row)
  else if (showPane(row.id)) return true
  else say('Этой панели больше нет')
  return false
}

export async function openTask(task: MorningTask): Promise<void> {
  const known = queueState().reopened[task.id]
  if ((task.pane_id && showPane(task.pane_id)) || (known && showPane(known))) return
  const paneId = await reopen(task)
  if (paneId) setQueue(({ reopened }) => ({ reopened: { ...reopened, [task.id]: paneId } }))
}

/** Shows a page of the case in a browser pane, where the user is signed in. */
export function openBrowser(row: PaneRow, url: string): void {
  const { workspaces, addPane } = useStore.getState()
  const workspace = workspaces.find(({ id, archived }) => id === row.ws_id && !archived) ?? homeWorkspace()
  if (workspace)
    showPane(addPane(workspace.id, 'browser', 'grid', undefined, row.title, { tabs: [{ url }], activeIndex: 0 }))
}

/** Unfolds what the agent wrote last, or folds it. */
export async function lastMsg(row: PaneRow): Promise<void> {
  switchMark('msgOpen', row.id)
  const key = changeKey(row)
  const { token, msgOpen, msgs } = queueState()
  if (!msgOpen.has(row.id) || key in msgs) return
  setText('msgs', key, 'читаю сессию…')
  try {
    const { text } = await api(token, '/api/panes/last', { paneId: row.id })
    setText('msgs', key, String(text || 'агент ещё ничего не написал'))
  } catch {
    setText('msgs', key)
    say('Не удалось прочитать сессию')
  }
}
