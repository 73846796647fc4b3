import { holdWindow } from '#pages/kit/system'
import type { PagePart } from '#pages/model/parts'
import { lastDraft } from './form/draft.ts'

/** Tasks stop with the application, so the user is asked before he ends it. */
function guardTasks(): () => void {
  let isAny: boolean | undefined
  const end = yelto.onTasksAtWork((on) => {
    isAny = on
  })
  yelto.tasksAtWork()?.then(
    (on) => {
      isAny ??= on // a change that was heard meanwhile is newer
    },
    () => {}, // the next change tells it
  )
  const letGo = holdWindow(() => isAny === true)
  return () => {
    end?.()
    letGo()
  }
}

export const tasksPart: PagePart = { watchers: { tasksAtWork: guardTasks, newTask: lastDraft.share } }
