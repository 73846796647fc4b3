import { useCallback } from 'react'
import { useLoad } from '#pages/kit/ui'
import type { TaskRecord } from '#shared/team/tasks'

/** The whole record, anew after each event; the board's own has neither outputs nor long texts. */
export function useDetails({ id, events }: TaskRecord) {
  const sequence = events.length
  // biome-ignore lint/correctness/useExhaustiveDependencies: each event is a change of the record
  return useLoad(useCallback(() => yelto.taskDetails(id), [id, sequence]))
}
