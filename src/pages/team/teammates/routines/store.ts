import { create } from 'zustand'
import { useShallow } from 'zustand/react/shallow'
import { knows, record } from '#pages/kit/system'
import { tellWhy } from '#pages/kit/ui'
import type { Routine, RoutineInput } from '#shared/team/teammates'

interface Routines {
  /** Of every agent, by name. */
  routines: readonly Routine[]
  loaded: boolean
  /** The list only seems to be empty: nobody could read it. */
  failed?: boolean
  setAll(routines: readonly Routine[]): void
  /** Rejects with the reason when the main process refuses. */
  save(input: RoutineInput): Promise<Routine | undefined>
  remove(id: string): void
  /** Answers the chat that the run has opened. */
  runNow(id: string): Promise<string | undefined>
  setEnabled(id: string, enabled: boolean): void
}

/** What was refused goes on as before: a routine that only looks paused would still run. */
function takeBack(failure: unknown): void {
  void loadRoutines()
  tellWhy('Рутина не изменена')(failure)
}

export const useRoutines = create<Routines>()((set, get) => ({
  routines: [],
  loaded: false,
  setAll: (routines) => set({ routines, loaded: true, failed: false }),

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
    yelto.routineDelete(id).catch(takeBack)
  },

  async runNow(id) {
    const run = await yelto.routineRunNow(id)
    if (run) record('routine_run_now')
    return run?.chatId
  },

  setEnabled(id, enabled) {
    set({ routines: get().routines.map((routine) => (routine.id === id ? { ...routine, enabled } : routine)) })
    yelto.routineSetEnabled(id, enabled).catch(takeBack)
  },
}))

/** In the order of the list. */
export const useAgentRoutines = (agentId: string): readonly Routine[] =>
  useRoutines(useShallow(({ routines }) => routines.filter((routine) => routine.agentId === agentId)))

const loadRoutines = () =>
  yelto.routinesList().then(useRoutines.getState().setAll, () => useRoutines.setState({ loaded: true, failed: true }))

let end: (() => void) | undefined

/** Keeps the page's list in step with the main process. */
export function initRoutines(): () => void {
  if (end) return end
  if (!knows('routinesList') || !knows('onRoutinesChanged')) {
    useRoutines.setState({ loaded: true })
    return () => {}
  }
  void loadRoutines()
  const unsubscribe = yelto.onRoutinesChanged(useRoutines.getState().setAll)
  end = () => {
    unsubscribe()
    end = undefined
  }
  return end
}
