// A first task outlives its page until its agent has taken it: before that, the user may have to sign in, or to answer.

import { isPopoutWindow, ofApplication } from '#pages/kit/system'
import { messageOf, objectOrEmpty, textOrEmpty, without } from '#shared/base'
import { type FirstTask, showUndeliveredTask } from './undelivered-task.tsx'

/** A new agent may ask first whether the user trusts the folder, and he may take his time over that. */
const ANSWER_MS = 1_800_000

const UNKNOWN =
  'приложение закрылось раньше, чем стало видно, взял ли агент задачу. Если её нет в терминале, отправьте её ещё раз'

/** By pane. */
const stored = () => objectOrEmpty(ofApplication.readJson('yelto.firstTasks'))
const store = (tasks: object) => ofApplication.write('yelto.firstTasks', JSON.stringify(tasks))

const forget = (paneId: string) => store(without(stored(), paneId))

/** Gives the pane's agent its first task, or the user his text back. */
export function giveFirstTask(paneId: string, task: FirstTask): void {
  store({ ...stored(), [paneId]: task })
  const giveBack = (reason: string) =>
    showUndeliveredTask(task, { title: 'Задача не отправлена', reason, onClose: () => forget(paneId) })
  yelto.paneSubmit(paneId, task.text, ANSWER_MS).then(
    (given) => (given.ok ? forget(paneId) : giveBack(given.reason)),
    (error) => giveBack(messageOf(error)),
  )
}

/** Gives back what the pages before this one have not seen taken. */
export function returnFirstTasks(): () => void {
  for (const [paneId, task] of isPopoutWindow() ? [] : Object.entries(stored())) {
    const { agent, workspace, text } = objectOrEmpty(task)
    showUndeliveredTask(
      { agent: textOrEmpty(agent), workspace: textOrEmpty(workspace), text: textOrEmpty(text) },
      { title: 'Дошла ли задача?', reason: UNKNOWN, onClose: () => forget(paneId) },
    )
  }
  return () => {}
}
