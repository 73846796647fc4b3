import type { ToolCaller } from '#main/base/rpc'
import type { Harness } from '#main/programs/harness'
import type { EnsurePane } from './agent-pane.ts'

type Attention = Pick<Harness['attention'], 'attentionPush' | 'attentionDropWaiting'>

/** Calls the human when an agent needs him at a phone, wherever he is. The pane that he is led to has the buttons. */
export function createHumanCalls(attention: Attention, ensurePane: EnsurePane) {
  /** By pane, what still waits there. */
  const waiting = new Map<string, { title: string; text: string }[]>()

  function tell(paneId: string) {
    const newest = waiting.get(paneId)?.at(-1)
    if (newest) attention.attentionPush({ kind: 'pane', refId: paneId, reason: 'waiting', ...newest })
    else attention.attentionDropWaiting('pane', paneId)
  }

  /** Answers what ends the call. */
  return function callHuman({ paneId: agent, workspaceId }: ToolCaller, phone: string, reason: string): () => void {
    const call = { title: `Телефон «${phone}»`, text: `агент просит: ${reason}` }
    // Without a window for the phone, the agent's own pane is the next best.
    const place = ensurePane(agent, workspaceId, true)
      .catch(() => undefined)
      .then((paneId) => paneId ?? agent)
    let isOver = false
    void place.then((paneId) => {
      if (isOver) return
      waiting.set(paneId, [...(waiting.get(paneId) ?? []), call])
      tell(paneId)
    })
    return () => {
      isOver = true
      void place.then((paneId) => {
        const calls = waiting.get(paneId)
        if (!calls?.includes(call)) return
        waiting.set(
          paneId,
          calls.filter((each) => each !== call),
        )
        tell(paneId)
      })
    }
  }
}
