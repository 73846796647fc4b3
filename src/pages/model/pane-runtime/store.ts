import { create } from 'zustand'
import { without } from '#shared/base'
import type { ProgramEnd } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'

/** The launch options of a pane's running program, as far as this window knows. */
export interface PaneRuntime {
  model?: string
  effort?: string
  permissionMode?: string
  accountId?: string
}

type ByPane<T> = Readonly<Record<string, T>>

interface PaneRuntimeStore {
  runtime: ByPane<PaneRuntime>
  /** Programs that ended and were not started again. */
  exited: ByPane<ProgramEnd>
  asleep: ByPane<true>
  noteLaunch(paneId: string, launch: PaneRuntime): void
  /** The running program took other options without a restart. */
  noteOptions(paneId: string, options: PaneRuntime): void
  noteExit(paneId: string, end: ProgramEnd): void
  clearExit(paneId: string): void
  noteAsleep(paneId: string): void
  clearAsleep(paneId: string): void
  /** The pane is gone. */
  forget(paneId: string): void
}

let windows: BroadcastChannel | undefined

/** A choice made in the program itself is told to one window, and another may show the pane. */
export function shareOptions(): () => void {
  const channel = new BroadcastChannel('pane-options')
  windows = channel
  channel.onmessage = ({ data: [paneId, options] }: MessageEvent<[string, PaneRuntime]>) => takeOptions(paneId, options)
  return () => {
    channel.close()
    if (windows === channel) windows = undefined
  }
}

/** What outlives the terminal views of a window: how each pane's program was started, ended or put to sleep. */
export const usePaneRuntimeStore = create<PaneRuntimeStore>()((set) => ({
  runtime: {},
  exited: {},
  asleep: {},
  noteLaunch: (paneId, { model, effort, permissionMode, accountId }) =>
    set(({ runtime }) => ({ runtime: { ...runtime, [paneId]: { model, effort, permissionMode, accountId } } })),
  noteOptions(paneId, options) {
    takeOptions(paneId, options)
    windows?.postMessage([paneId, options])
  },
  noteExit: (paneId, end) => set(({ exited }) => ({ exited: { ...exited, [paneId]: end } })),
  clearExit: (paneId) => set((state) => (paneId in state.exited ? { exited: without(state.exited, paneId) } : state)),
  noteAsleep: (paneId) =>
    set((state) => {
      if (state.asleep[paneId]) return state
      // An exit noted before is of an earlier program: this one ran until it was put to sleep.
      const exited = paneId in state.exited ? without(state.exited, paneId) : state.exited
      return { exited, runtime: without(state.runtime, paneId), asleep: { ...state.asleep, [paneId]: true } }
    }),
  clearAsleep: (paneId) => set((state) => (state.asleep[paneId] ? { asleep: without(state.asleep, paneId) } : state)),
  forget: (paneId) =>
    set(({ runtime, exited, asleep }) => ({
      runtime: without(runtime, paneId),
      exited: without(exited, paneId),
      asleep: without(asleep, paneId),
    })),
}))

const takeOptions = (paneId: string, options: PaneRuntime): void =>
  usePaneRuntimeStore.setState((state) => {
    const known = state.runtime[paneId]
    return known ? { runtime: { ...state.runtime, [paneId]: { ...known, ...options } } } : state
  })

export const usePaneRuntime = (paneId: string): PaneRuntime | undefined =>
  usePaneRuntimeStore(({ runtime }) => runtime[paneId])

/** The pane was given other options than its program runs with; a restart applies them. */
export const isPaneRuntimeStale = (runtime: PaneRuntime | undefined, pane: Pane): boolean =>
  runtime !== undefined &&
  (['model', 'effort', 'accountId', 'permissionMode'] as const).some(
    (option) => (runtime[option] ?? '') !== (pane[option] ?? ''),
  )
