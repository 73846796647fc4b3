import { useChatSessions } from '#pages/model/chats'
import type { ChatTurn } from '#shared/programs/chats'
import { AFTER_EDIT_MS } from './follow.ts'
import { useChanges } from './store.ts'

const AFTER_TURN_MS = 300
const EDITING_TOOLS = new Set(['Edit', 'Write', 'MultiEdit', 'NotebookEdit', 'fileChange', 'apply_patch'])

/** How soon the folder is to be read anew; nothing when this step of a chat changed no file. */
function delayAfter(earlier: ChatTurn | undefined, turn: ChatTurn): number | undefined {
  const before = earlier?.id === turn.id ? earlier : undefined
  if (turn.status !== 'working' && (!before || before.status === 'working')) return AFTER_TURN_MS
  // Events come in batches, so the edit need not be the last item any more.
  const finishedEdits = ({ items }: ChatTurn) =>
    items.filter((item) => item.kind === 'tool' && item.done && EDITING_TOOLS.has(item.name)).length
  return finishedEdits(turn) > (before ? finishedEdits(before) : 0) ? AFTER_EDIT_MS : undefined
}

/** Refreshes a chat's folder after its agent has changed files. */
export function initChangesTriggers(): () => void {
  const timers = new Map<string, ReturnType<typeof setTimeout>>()
  function scheduleChangesRefresh(root: string, delay: number) {
    clearTimeout(timers.get(root))
    timers.set(root, setTimeout(useChanges.getState().refresh, delay, root))
  }

  const stop = useChatSessions.subscribe(({ views, metas }, earlier) => {
    if (views === earlier.views) return
    for (const [chatId, view] of Object.entries(views)) {
      const [root, turn, before] = [metas[chatId]?.cwd, view?.turns.at(-1), earlier.views[chatId]?.turns.at(-1)]
      const delay = turn && turn !== before && delayAfter(before, turn)
      if (root && delay) scheduleChangesRefresh(root, delay)
    }
  })
  return () => {
    stop()
    for (const timer of timers.values()) clearTimeout(timer)
  }
}
