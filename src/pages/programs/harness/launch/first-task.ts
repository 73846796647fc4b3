// A first task outlives its page until its agent has taken it: before that, the user may have to sign in, or to answer.

import { commonTable, isPopoutWindow } from '#pages/kit/system'
import { messageOf } from '#shared/base'
import { type FirstTask, showUndeliveredTask } from './undelivered-task.tsx'

const UNKNOWN =
  'окно закрылось раньше, чем стало видно, взял ли агент задачу. Если её нет в терминале, отправьте её ещё раз'

/** By pane: the tasks that no page has seen taken yet. */
const given = commonTable<FirstTask & { at: number }>('first-tasks', returnOld)
export const shareFirstTasks = given.share

/** Gives back what the pages before this one have not seen taken. A newer task has a page that waits for the answer. */
function returnOld(paneId: string): void {
  const task = given.get(paneId)
  if (task && task.at < performance.timeOrigin && !isPopoutWindow())
    showUndeliveredTask(task, { title: 'Дошла ли задача?', reason: UNKNOWN, onClose: () => given.set(paneId) })
}

/** Gives the pane's agent its first task, or the user his text back. */
export function giveFirstTask(paneId: string, task: FirstTask): void {
  given.set(paneId, { ...task, at: Date.now() })
  const forget = () => given.set(paneId)
  const giveBack = (reason: string) =>
    showUndeliveredTask(task, { title: 'Задача не отправлена', reason, onClose: forget })
  // A new agent may ask first whether the user trusts the folder, and he may take his time over that.
  yelto.paneSubmit(paneId, task.text, true).then(
    (answer) => (answer.ok ? forget() : giveBack(answer.reason)),
    (error) => giveBack(messageOf(error)),
  )
}
