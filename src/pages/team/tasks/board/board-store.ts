import { create } from 'zustand'
import { forgetTyped } from '#pages/model/chats'
import { messageOf } from '#shared/base'
import type { RecoveryIssue, TaskRecord, TeamRecord } from '#shared/team/tasks'
import { withChanges, withList } from './task-list.ts'

/** What a card unfolds; each is open on one card at most. */
export type CardPanel = 'mode' | 'setup' | 'archive' | 'remove' | 'message'

interface BoardState {
  /** The first answer has come, or failed. */
  loaded: boolean
  tasks: readonly TaskRecord[]
  teams: readonly TeamRecord[]
  issues: readonly RecoveryIssue[]
  /** Names the action that runs: the id of its task or team, `create` or `profile`. */
  busy: string
  /** What the user must answer before it goes on. */
  question: string
  error: string
  /** The team whose tasks are shown. */
  teamId: string
  /** The task or team on whose card the panel is open. */
  panels: Readonly<Record<CardPanel, string>>

  /** One action at a time: another one is dropped. Never rejects; a failure is the board's error. */
  run(key: string, action: () => Promise<unknown> | undefined): Promise<void>
  /** Beside the one that runs, for what must never wait: to stop something. */
  runAtOnce(action: () => Promise<unknown> | undefined): Promise<void>
  fail(error: unknown): void
  selectTeam(id: string): void
  togglePanel(panel: CardPanel, id: string): void
  closePanel(panel: CardPanel): void
}

/** What the user has opened or been told goes with the board. */
const CLOSED = {
  error: '',
  teamId: '',
  panels: { mode: '', setup: '', archive: '', remove: '', message: '' },
}

export const useBoard = create<BoardState>()((set, get) => ({
  ...CLOSED,
  loaded: false,
  tasks: [],
  teams: [],
  issues: [],
  busy: '',
  question: '',

  async run(key, action) {
    if (get().busy) return
    // The end of an earlier question may have been told while no board was there to hear it.
    set({ busy: key, question: '' })
    await get().runAtOnce(action)
    set({ busy: '' })
  },

  async runAtOnce(action) {
    set({ error: '' })
    try {
      await action()
      await Promise.all([loadTasks(), loadTeams()])
    } catch (error) {
      get().fail(error)
    }
  },

  fail: (error) => set({ error: messageOf(error) }),
  selectTeam: (id) => set(({ teamId }) => ({ teamId: teamId === id ? '' : id })),
  togglePanel: (panel, id) => set(({ panels }) => ({ panels: { ...panels, [panel]: panels[panel] === id ? '' : id } })),
  closePanel: (panel) => set(({ panels }) => ({ panels: { ...panels, [panel]: '' } })),
}))

async function loadTasks() {
  const told = (await yelto.tasksList()) ?? []
  useBoard.setState(({ tasks }) => ({ tasks: withList(tasks, told) }))
}

async function loadTeams() {
  useBoard.setState({ teams: (await yelto.teamsList()) ?? [] })
}

async function loadIssues() {
  useBoard.setState({ issues: (await yelto.taskRecoveryIssues()) ?? [] })
}

/**
 * Follows the lists until the function that it gives is called. The next time begins with the last ones: after a year
 * there are thousands of tasks, and the user should see his board at once.
 */
export function followTasks(): () => void {
  let followed = true
  /** Why a list could not be read. */
  let missing = ''
  const read = (load: () => Promise<void>) =>
    load().catch((error) => {
      missing = messageOf(error)
      if (followed) useBoard.getState().fail(error)
    })
  function readAll() {
    for (const load of [loadTeams, loadIssues]) void read(load)
    return read(loadTasks)
  }
  /** The executor can be asked again. Of tasks that rest it tells nobody by itself. */
  function readMissing() {
    if (!missing) return
    useBoard.setState(({ error }) => ({ error: error === missing ? '' : error }))
    missing = ''
    void readAll()
  }
  void readAll().then(() => followed && useBoard.setState({ loaded: true }))
  const ends = [
    yelto.onTasksChanged((changed) => {
      useBoard.setState(({ tasks }) => ({ tasks: withChanges(tasks, changed) }))
      // Without news it only says that the connection is there.
      if (changed.length === 0) readMissing()
    }),
    yelto.onTasksGone((ids) => {
      useBoard.setState(({ tasks }) => ({ tasks: tasks.filter(({ id }) => !ids.includes(id)) }))
      forgetTyped((place) => ids.some((id) => [`task:${id}`, `task-mode:${id}`].includes(place)))
    }),
    yelto.onTaskQuestion((question) => useBoard.setState({ question })),
    yelto.onTeamsChanged((teams) => useBoard.setState({ teams })),
  ]
  return () => {
    followed = false
    for (const end of ends) end?.()
    useBoard.setState(CLOSED)
  }
}
