import { openPanel, queueState, setQueue } from '../state.ts'
import { ask } from './api.ts'
import { readSnapshot } from './records.ts'

const POLL_MS = 15_000
/** While the service looks through the panes, there is news all the time. */
const RUNNING_POLL_MS = 4000
const ANSWER_MS = 20_000

let raw = ''
let timer: ReturnType<typeof setTimeout> | undefined

/** Asks for the queue as it is now, and again every few seconds; when it isn't `forced`, only while somebody looks. */
export async function load({ forced = true } = {}): Promise<void> {
  clearTimeout(timer)
  const { token } = queueState()
  if (!token) return
  if (forced || !document.hidden) await poll(token, forced)
  if (token !== queueState().token) return
  clearTimeout(timer)
  timer = setTimeout(load, queueState().data?.running ? RUNNING_POLL_MS : POLL_MS, { forced: false })
}

async function poll(token: string, forced: boolean): Promise<void> {
  try {
    const answer = await ask(token, '/api/panes', {}, ANSWER_MS)
    if (token !== queueState().token) return
    if (forced || answer !== raw) setQueue({ data: readSnapshot(JSON.parse(answer)) })
    raw = answer
    setQueue({ offline: false })
  } catch {
    if (token === queueState().token) setQueue({ offline: true })
  }
}

/** Follows the queue for a panel that has just opened, until the returned function is called. */
export function connect(token: string): () => void {
  setQueue({ ...openPanel(), token })
  void load()
  return () => {
    clearTimeout(timer)
    setQueue({ token: '' })
  }
}
