import { holdWindow } from '#pages/kit/system'
import type { PagePart } from '#pages/model/parts'
import { lastDraft } from './form/draft.ts'

/** Tasks stop with the application, so the user is asked before he ends it. */
function guardTasks(): () => void {
  let isAny = false
  const follow = (on: boolean) => {
    isAny = on
  }
  const end = yelto.onTasksAtWork(follow)
  yelto.tasksAtWork()?.then(follow, () => {}) // the next change tells it
  const letGo = holdWindow(() => isAny)
  return () => {
    end?.()
    letGo()
  }
}

export const tasksPart: PagePart = { watchers: { tasksAtWork: guardTasks, newTask: lastDraft.share } }
