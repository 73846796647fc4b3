import type { AppPage } from '#desktop'
import { normalizeWorkspaces, pruneMainCanvas } from '#pages/model/records'
import type { LoadedState, Pane, Workspace } from '#shared/window/state'
import { quietBridge } from '../../src/bridge/quiet.ts'
import { storedRequests } from '../../src/main/window/profile-data/requests.ts'
import { WindowStates } from '../../src/main/window/profile-data/window-states.ts'
import { createWorkspaceStore } from '../../src/pages/model/workspaces/store.ts'
import { ACTIONS, type Chosen } from './actions.ts'
import { Expected } from './expected.ts'

type ActionName = keyof typeof ACTIONS
type Event = 'hear' | 'say' | 'wait' | 'reload' | 'popout' | 'dock' | 'restart' | 'settle'

/** One thing that happens, in a form that still means something when others before it are left out. */
export interface Step {
  name: ActionName | Event
  window: number
  workspace: number
  pane: number
  number: number
}

interface Window {
  /** The workspace that it shows alone; nothing for the main window. */
  popout?: string
  store: ReturnType<typeof createWorkspaceStore>
  page: AppPage
  bridge: typeof yelto
  /** What the page has said and the main process has not heard. */
  said: (() => void)[]
  told: (() => void)[]
  timers: Map<number, { at: number; run(): void }>
}

/** What the user has just lost to another window. */
const NO_PANE: Pane = { id: 'none', title: '', agent: 'shell' }
const NONE: Workspace = { id: 'none', name: '', root: '/', panes: [], layout: null, createdAt: 1, updatedAt: 1 }

const at = <Entry>(list: readonly Entry[], index: number): Entry | undefined => list[index % list.length]

/** The pages of an application, the part of its main process that keeps their work, and slow ways between them. */
export class Simulation {
  private readonly expected = new Expected()
  private now = 1_000_000
  private file: LoadedState
  private windows: Window[] = []
  private main!: ReturnType<typeof storedRequests>
  private timerIds = 0
  private acting: Window | undefined

  private constructor(saved: LoadedState) {
    this.file = structuredClone(saved)
    this.expected.begin(saved)
  }

  static async run(saved: LoadedState, steps: readonly Step[]): Promise<void> {
    const { yelto, location, setTimeout, clearTimeout } = globalThis
    const { now } = Date
    const { randomUUID } = crypto
    const simulation = new Simulation(saved)
    Date.now = () => simulation.now
    let ids = 0
    crypto.randomUUID = () => `00000000-0000-4000-8000-${String(++ids).padStart(12, '0')}`
    globalThis.setTimeout = ((run: () => void, ms = 0) => simulation.later(run, ms)) as unknown as typeof setTimeout
    globalThis.clearTimeout = ((id: number) => simulation.acting?.timers.delete(id)) as typeof clearTimeout
    try {
      await simulation.start([])
      for (const [i, step] of steps.entries()) {
        await simulation.take(step, i).catch((error) => {
          throw new Error(`step ${i}: ${error.message}`, { cause: error })
        })
      }
      await simulation.settle()
    } finally {
      Date.now = now
      crypto.randomUUID = randomUUID
      Object.assign(globalThis, { yelto, location, setTimeout, clearTimeout })
    }
  }

  private async start(popouts: readonly string[]): Promise<void> {
    this.windows = []
    this.main = storedRequests({
      state: {
        loadState: async () => structuredClone(this.file),
        saveState: (state): state is LoadedState => {
          this.file = structuredClone(state as LoadedState)
          return true
        },
        flush: async () => {},
      },
      settingsFile: {} as never,
      settings: {} as never,
      keychain: {} as never,
      lasting: {} as never,
      hasPrograms: async () => false,
      shell: {
        ui: () => ({ pages: { kindOf: (window: Window) => window.popout ?? '' } }) as never,
        broadcast: (_channel, payload, except) => {
          const text = JSON.stringify(payload)
          for (const window of this.windows) {
            if (window.page !== except)
              window.told.push(() =>
                window.store.getState().applyExternalState(...(JSON.parse(text) as [never, never])),
              )
          }
        },
        tellAtWork() {},
      },
      windows: new WindowStates(),
      accepted() {},
    })
    for (const popout of [undefined, ...popouts]) await this.open(popout)
  }

  private async open(popout?: string, place = this.windows.length): Promise<void> {
    const window: Window = {
      popout,
      store: createWorkspaceStore(),
      page: {} as AppPage,
      bridge: quietBridge({
        loadState: async () => this.main['state:load'](window.page) as Promise<LoadedState>,
        saveState: (state, takenUp) =>
          new Promise((resolve) => {
            const text = JSON.stringify(state)
            window.said.push(() => {
              const answer = this.main['state:save'](JSON.parse(text), takenUp, window.page)
              window.told.push(() => resolve(structuredClone(answer)))
            })
          }),
        markPaneFresh() {},
        ptyKill() {},
        scrollbackDelete() {},
        browserDetach() {},
        browserClosePane() {},
        raiseWorkspace() {},
        statsRecord() {},
      }),
      said: [],
      told: [],
      timers: new Map(),
    }
    Object.assign(window.page, { window })
    this.windows[place] = window
    await this.as(window, () => window.store.getState().init())
    this.tellPopouts()
  }

  private tellPopouts(): void {
    const ids = this.windows.flatMap(({ popout }) => popout ?? [])
    for (const window of this.windows) window.told.push(() => window.store.getState().setPoppedOut(ids))
  }

  /** Every page has a clock and a way to the main process of its own. */
  private as<Result>(window: Window, act: () => Result): Result {
    this.acting = window
    globalThis.yelto = window.bridge
    globalThis.location = { hash: window.popout === undefined ? '' : `#popout=${window.popout}` } as Location
    return act()
  }

  private later(run: () => void, ms: number): number {
    this.acting?.timers.set(++this.timerIds, { at: this.now + ms, run })
    return this.timerIds
  }

  private async take(step: Step, index: number): Promise<void> {
    const window = at(this.windows, step.window)!
    const { workspaces } = window.store.getState()
    this.now += 1 + (step.number % 50)
    switch (step.name) {
      case 'hear':
        return this.hear(window)
      case 'say':
        return window.said.shift()?.()
      case 'wait':
        return this.wait(step.number % 30_000)
      case 'reload':
        return this.reload(window)
      case 'popout': {
        const id = at(workspaces, step.workspace)?.id
        const open = this.windows.length > 2 || this.windows.some(({ popout }) => popout === id)
        return open || id === undefined ? undefined : this.open(id)
      }
      case 'dock':
        return window.popout === undefined ? undefined : this.close(window)
      case 'restart': {
        const popouts = this.windows.flatMap(({ popout }) => popout ?? [])
        for (const one of this.windows) for (const say of one.said) say()
        return this.start(popouts)
      }
      case 'settle':
        return this.settle()
      default:
        this.act(window, step, index)
    }
  }

  private act(window: Window, { name, workspace: place, pane: panePlace, number }: Step, index: number): void {
    const { store } = window
    const before = store.getState()
    const workspace = at(before.workspaces, place) ?? NONE
    const pane = at(workspace.panes, panePlace) ?? NO_PANE
    const crowded =
      before.workspaces.length > 6 ? 'removeWorkspace' : workspace.panes.length > 5 ? 'removePane' : undefined
    const action = ACTIONS[crowded ?? (name as ActionName)]
    if (action === 'not a user') return
    const chosen: Chosen = {
      workspace,
      pane,
      other: at(workspace.panes, number) ?? pane,
      otherWorkspace: at(before.workspaces, number) ?? workspace,
      text: `t${index}`,
      number,
      yes: number % 2 === 0,
    }
    const said = window.said.length
    this.as(window, () => {
      action(before, chosen)
      // Every gesture ends.
      if (window.said.length === said && store.getState() !== before) store.getState().persist()
    })
    this.expected.changed(before, store.getState(), window)
  }

  /** The page takes the next thing that it was told. */
  private async hear(window: Window): Promise<void> {
    const before = window.store.getState()
    this.as(window, () => window.told.shift()?.())
    // It goes on with an answer a moment later.
    await new Promise(setImmediate)
    const after = window.store.getState()
    if (before.workspaces !== after.workspaces) this.expected.heard(before, after)
    for (const key of ['activeWorkspaceId', 'screen'] as const) {
      if (before[key] !== after[key]) throw new Error(`another window changed ${key} to ${after[key]}`)
    }
  }

  private wait(ms: number): void {
    this.now += ms
    for (const window of this.windows) {
      for (const [id, { at: due, run }] of window.timers) {
        if (due > this.now) continue
        window.timers.delete(id)
        this.as(window, run)
      }
    }
  }

  /** What the page has said still arrives; what it was told does not. */
  private async reload(window: Window): Promise<void> {
    for (const say of window.said) say()
    await this.open(window.popout, this.windows.indexOf(window))
  }

  private close(window: Window): void {
    for (const say of window.said) say()
    this.windows = this.windows.filter((one) => one !== window)
    this.tellPopouts()
  }

  private async settle(): Promise<void> {
    this.wait(60_000)
    while (this.windows.some(({ said, told }) => said.length + told.length > 0)) {
      for (const window of this.windows) {
        for (const say of window.said.splice(0)) say()
        while (window.told.length > 0) await this.hear(window)
      }
    }
    const states = this.windows.map(({ store }) => store.getState())
    for (const [i, state] of states.entries()) this.expected.settled(`window ${i}`, state)
    // Pages repair what was joined.
    const repaired = normalizeWorkspaces(this.file.workspaces)
    const mainCanvas = pruneMainCanvas(this.file.mainCanvas, repaired)
    this.expected.settled('the file', { ...this.file, workspaces: repaired, mainCanvas })
    const { activeWorkspaceId, workspaces } = this.file
    const shown = states[0]!.activeWorkspaceId
    // Right after a start the main window may show another one than that was archived.
    const live = workspaces.some(({ id, archived }) => id === activeWorkspaceId && !archived)
    if (live && activeWorkspaceId !== shown) {
      throw new Error(`the main window shows ${shown}, the file says ${activeWorkspaceId}`)
    }
  }
}
