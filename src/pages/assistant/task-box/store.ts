import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import type {
  WorkspaceAgentEntry,
  WorkspaceAgentEvent,
  WorkspaceAgentMode,
  WorkspaceAgentStatus,
} from '#shared/assistant'
import { messageOf } from '#shared/base'

const LOG_MAX = 200
const NOTABLE: readonly WorkspaceAgentEntry['kind'][] = ['reply', 'route', 'result', 'error']

interface Slot {
  /** Oldest first. */
  log: readonly WorkspaceAgentEntry[]
  status?: WorkspaceAgentStatus
  /** Came while the log was closed. */
  unseen: number
  loaded: boolean
}

const EMPTY: Slot = { log: [], unseen: 0, loaded: false }

interface WsAgentStore {
  byWs: Readonly<Record<string, Slot>>
  open: Readonly<Record<string, boolean>>
  /** Loads the workspace's log, once. */
  ensure(workspaceId: string): void
  /** Answers why it was refused. */
  submit(workspaceId: string, text: string, source?: 'text' | 'voice'): Promise<string | undefined>
  setMode(workspaceId: string, mode: WorkspaceAgentMode): void
  setOpen(workspaceId: string, open: boolean): void
  onEvent(event: WorkspaceAgentEvent): void
}

let subscribed = false

export const useWsAgent = create<WsAgentStore>()((set, get) => {
  const slot = (id: string) => wsSlot(get(), id)
  const patch = (id: string, part: Partial<Slot>) =>
    set(({ byWs }) => ({ byWs: { ...byWs, [id]: { ...slot(id), ...part } } }))

  return {
    byWs: {},
    open: {},

    ensure(id) {
      if (!subscribed && knows('onYeltWs')) {
        subscribed = true
        yelto.onYeltWs((event) => get().onEvent(event))
      }
      if (slot(id).loaded) return
      patch(id, { loaded: true })
      yelto.yeltWsGet(id).then(
        ({ log, workspaceId: _id, ...status }) => {
          const known = new Set(log.map((entry) => entry.id))
          const later = slot(id).log.filter((entry) => !known.has(entry.id))
          patch(id, { log: [...log, ...later].slice(-LOG_MAX), status: slot(id).status ?? status })
        },
        () => {}, // what comes from now on is still shown
      )
    },

    async submit(workspaceId, text, source = 'text') {
      try {
        const answer = await yelto.yeltWsSubmit({ workspaceId, text, source })
        return answer && 'error' in answer ? answer.error : undefined
      } catch (error) {
        return messageOf(error)
      }
    },

    setMode(id, mode) {
      const { status } = slot(id)
      if (status) patch(id, { status: { ...status, mode } })
      void yelto.yeltWsSetMode(id, mode)
    },

    setOpen(id, open) {
      set((state) => ({ open: { ...state.open, [id]: open } }))
      if (open) patch(id, { unseen: 0 })
    },

    onEvent(event) {
      const { workspaceId: id } = event
      if ('status' in event) return patch(id, { status: event.status, ...(event.reset && { log: [], unseen: 0 }) })
      const { entry } = event
      const { log, unseen } = slot(id)
      const isKnown = log.some((known) => known.id === entry.id)
      const next = isKnown ? log.map((known) => (known.id === entry.id ? entry : known)) : [...log, entry]
      // The user may have seen the task half an hour ago, when it only waited for its pane.
      const hasFailed = entry.kind === 'route' && entry.state === 'failed'
      const isNews = !get().open[id] && NOTABLE.includes(entry.kind) && (!isKnown || hasFailed)
      patch(id, { log: next.slice(-LOG_MAX), unseen: unseen + (isNews ? 1 : 0) })
    },
  }
})

export const wsSlot = ({ byWs }: Pick<WsAgentStore, 'byWs'>, id: string): Slot => byWs[id] ?? EMPTY

interface Summary {
  text: string
  tone: 'ok' | 'err' | 'dim'
}

/** What the agent did last, in one line. */
export function lastLine(log: readonly WorkspaceAgentEntry[]): Summary | undefined {
  const entry = log.findLast(({ kind }) => kind !== 'user')
  switch (entry?.kind) {
    case 'reply':
      return { text: entry.text, tone: 'ok' }
    case 'route': {
      const { title, state, error = 'не доставлено' } = entry
      if (state === 'failed') return { text: `«${title}»: ${error}`, tone: 'err' }
      return { text: `${state === 'sending' ? 'отдаю' : 'отдал'} → «${title}»`, tone: 'ok' }
    }
    case 'result':
      return { text: `«${entry.title}» ответил: ${entry.text.replace(/\s+/g, ' ')}`, tone: 'ok' }
    case 'error':
      return { text: entry.text, tone: 'err' }
    case 'note':
      return { text: entry.text, tone: 'dim' }
    default:
      return undefined
  }
}
