import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { record } from '#pages/kit/system'
import type { Routine, RoutineInput } from '#shared/team/teammates'

interface Routines {
  /** Of every agent, by name. */
  routines: readonly Routine[]
  loaded: boolean
  setAll(routines: readonly Routine[]): void
  /** Rejects with the reason when the main process refuses. */
  save(input: RoutineInput): Promise<Routine | undefined>
  remove(id: string): void
  /** Answers the chat that the run has opened. */
  runNow(id: string): Promise<string | undefined>
  setEnabled(id: string, enabled: boolean): void
}

/** The next list from the main process takes back what it has refused. */
const leaveToNextList = () => {}

export const useRoutines = create<Routines>()((set, get) => ({
  routines: [],
  loaded: false,
  setAll: (routines) => set({ routines, loaded: true }),

  async save(input) {
    const saved = await yelto.routineSave(input)
    if (!saved) return undefined
    const { routines } = get()
    const place = routines.findIndex(({ id }) => id === saved.id)
    set({ routines: place < 0 ? [...routines, saved] : routines.with(place, saved) })
    record('routine_saved', { mode: saved.schedule.kind })
    return saved
  },

  remove(id) {
    set({ routines: get().routines.filter((routine) => routine.id !== id) })
    yelto.routineDelete(id).catch(leaveToNextList)
  },

  async runNow(id) {
    const run = await yelto.routineRunNow(id)
    if (run) record('routine_run_now')
    return run?.chatId
  },

  setEnabled(id, enabled) {
    set({ routines: get().routines.map((routine) => (routine.id === id ? { ...routine, enabled } : routine)) })
    yelto.routineSetEnabled(id, enabled).catch(leaveToNextList)
  },
}))

/** In the order of the list. */
export const useAgentRoutines = (agentId: string): readonly Routine[] =>
  useRoutines(useShallow(({ routines }) => routines.filter((routine) => routine.agentId === agentId)))

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initRoutines(): () => void {
  if (end) return end
  const { routinesList, onRoutinesChanged } = yelto
  const { setAll } = useRoutines.getState()
  const giveUp = () => useRoutines.setState({ loaded: true })
  if (!routinesList || !onRoutinesChanged) {
    giveUp()
    return () => {}
  }
  routinesList().then(setAll, giveUp)
  const unsubscribe = onRoutinesChanged(setAll)
  end = () => {
    unsubscribe()
    end = undefined
  }
  return end
}
