// What makes packets: the events of runs, panes that appear while one is at work, and agents that take a task.

import { PANE_KINDS } from '#pages/model/panes'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import type { Pane } from '#shared/window/state'
import { tapRunEvents, useYeltChat, yeltBusy } from '../dock/store.ts'
import { commandOf } from './command.ts'
import { flowIntents, ORIGIN_ORB, useYeltFlow } from './packets.ts'

/** The panes of a run may appear a little after its end. */
const AFTER_RUN_MS = 2000

export const agentLabel = (agent: string): string =>
  agent ? (Object.entries(PANE_KINDS).find(([kind]) => kind === agent)?.[1].label ?? agent) : 'терминал'

const feedEvents = () =>
  tapRunEvents((event, run) => {
    const intents = flowIntents(event, run.plan, commandOf(useYeltChat.getState().chats, run.chatId))
    useYeltFlow.getState().apply(run.planId, intents)
    return intents.some(({ type }) => type === 'prompt')
  })

function feedNewPanes() {
  const placed = () =>
    useStore.getState().workspaces.flatMap(({ id, panes }) => panes.map((pane): [string, Pane] => [id, pane]))
  const known = new Set(placed().map(([, { id }]) => id))
  return useStore.subscribe(({ workspaces }, before) => {
    if (workspaces === before.workspaces) return
    const chat = useYeltChat.getState()
    const active = yeltBusy(chat) || Date.now() - (chat.run?.finishedAt ?? 0) < AFTER_RUN_MS
    for (const [workspaceId, { id, agent, model }] of placed()) {
      if (known.has(id)) continue
      known.add(id)
      const label = `+ ${agentLabel(agent)}${model ? ` · ${model}` : ''}`
      if (active) useYeltFlow.getState().spawn(chat.run?.planId ?? 'pending', id, workspaceId, label)
    }
  })
}

const feedDelivery = () =>
  useAgentStatusStore.subscribe(({ statuses }, before) => {
    if (statuses === before.statuses) return
    const { packets, delivered } = useYeltFlow.getState()
    for (const { kind, paneId, settleAt } of packets) {
      const now = statuses[paneId]
      if (kind === 'prompt' && !settleAt && now !== before.statuses[paneId] && now?.status === 'working')
        delivered(paneId)
    }
  })

const feedRunEnd = () =>
  useYeltChat.subscribe(({ run }, { run: before }) => {
    if (!before?.busy || run === before) return
    const same = run?.planId === before.planId
    if (same && run.busy) return
    const { settleAll, setOrigin } = useYeltFlow.getState()
    settleAll(same && !run.error)
    if (same) setOrigin(ORIGIN_ORB)
  })

/** Answers what ends them. */
export function startFeeds(): () => void {
  const ends = [feedEvents(), feedNewPanes(), feedDelivery(), feedRunEnd()]
  return () => {
    for (const end of ends) end()
  }
}
