// A first task outlives its page until its agent has taken it: before that, the user may have to sign in, or to answer.

import { commonTable, isPopoutWindow } from '#pages/kit/system'
import { messageOf } from '#shared/base'
import type { Delivered } from '#shared/programs/terminals'
import { type FirstTask, showUndeliveredTask } from './undelivered-task.tsx'

const UNKNOWN =
  'окно закрылось раньше, чем стало видно, взял ли агент задачу. Если её нет в терминале, отправьте её ещё раз'

/** By pane: the tasks that no page has seen taken yet. */
const given = commonTable<FirstTask & { at: number }>('first-tasks', takeOver)
export const shareFirstTasks = given.share

/** Follows what the pages before this one have not seen taken. A newer task has a page that waits for the answer. */
function takeOver(paneId: string): void {
  const task = given.get(paneId)
  if (!task || task.at >= performance.timeOrigin || isPopoutWindow()) return
  const ask = () =>
    showUndeliveredTask(task, { title: 'Дошла ли задача?', reason: UNKNOWN, onClose: () => given.set(paneId) })
  // It still waits when only its page has ended, and not the application.
  yelto.paneSubmitted(paneId, task.text).then((answer) => (answer ? settle(paneId, task, answer) : ask()), ask)
}

/** The agent has its task, or the user gets his text back. */
function settle(paneId: string, task: FirstTask, answer: Delivered): void {
  const forget = () => given.set(paneId)
  if (answer.ok) forget()
  else showUndeliveredTask(task, { title: 'Задача не отправлена', reason: answer.reason, onClose: forget })
}

/** Gives the pane's agent its first task. */
export function giveFirstTask(paneId: string, task: FirstTask): void {
  given.set(paneId, { ...task, at: Date.now() })
  // A new agent may ask first whether the user trusts the folder, and he may take his time over that.
  yelto.paneSubmit(paneId, task.text, true).then(
    (answer) => settle(paneId, task, answer),
    (error) => settle(paneId, task, { ok: false, reason: messageOf(error) }),
  )
}
