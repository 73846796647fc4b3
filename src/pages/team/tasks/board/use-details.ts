import { useCallback } from 'react'
import { useLoad } from '#pages/kit/ui'
import { sequenceOf, type TaskRecord } from '#shared/team/tasks'

/** The whole record, anew after each event; the board's own has neither outputs nor long texts. */
export function useDetails(task: TaskRecord) {
  const { id } = task
  const sequence = sequenceOf(task)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each event is a change of the record
  return useLoad(useCallback(() => yelto.taskDetails(id), [id, sequence]))
}
