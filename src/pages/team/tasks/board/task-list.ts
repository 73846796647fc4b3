import { sequenceOf, type TaskRecord } from '#shared/team/tasks'

/** A list may have been on its way while a task changed; a task's history only grows. */
const newer = (known: TaskRecord | undefined, told: TaskRecord): TaskRecord =>
  known && sequenceOf(known) > sequenceOf(told) ? known : told

const byId = (tasks: readonly TaskRecord[]) => new Map(tasks.map((task) => [task.id, task]))

/** The whole list anew. */
export function withList(known: readonly TaskRecord[], told: readonly TaskRecord[]): readonly TaskRecord[] {
  const before = byId(known)
  return told.map((task) => newer(before.get(task.id), task))
}

/** Some tasks have changed. Those that are new stand before the first older one. */
export function withChanges(known: readonly TaskRecord[], changed: readonly TaskRecord[]): readonly TaskRecord[] {
  const left = byId(changed)
  const tasks = known.map((task) => {
    const change = left.get(task.id)
    left.delete(task.id)
    return change ? newer(task, change) : task
  })
  for (const task of left.values()) {
    const place = tasks.findIndex(({ createdAt }) => createdAt < task.createdAt)
    tasks.splice(place < 0 ? tasks.length : place, 0, task)
  }
  return tasks
}
