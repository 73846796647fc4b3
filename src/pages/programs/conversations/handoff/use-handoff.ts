import { useEffect, useMemo, useState } from 'react'
import { knows } from '#pages/kit/system'
import { useIsShown } from '#pages/kit/ui'
import { findPane } from '#pages/model/records'
import { isInTurn, mayRestart } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import type { HandoffPlan, HandoffResult, PageHandoffRequest } from '#shared/programs/conversations'
import { handoffConversation, transferConversation } from '../store/operations.ts'
import { BRIDGE_UNAVAILABLE } from '../store/store.ts'
import { type HandoffTarget, TURN_BEGAN } from './switch-pane.ts'
import { tellOutcome } from './tell-outcome.ts'

export interface Handoff {
  conversationId?: string
  target: HandoffTarget
  /** The pane that will run the target. */
  paneId: string
  /** The pane whose conversation is copied, instead of `conversationId`. */
  fromPaneId?: string
  /**
   * No result: the user goes on without history. Without a plan nobody has told him what is lost. Called also when the view
   * has gone meanwhile.
   */
  onDone(result?: HandoffResult, plan?: HandoffPlan): void | Promise<void>
}

interface Planning {
  /** Only a plan that is ok. */
  plan?: HandoffPlan
  loading?: boolean
  note?: string
  /** There is no plan, but the conversation can be carried as a branch. */
  rewritten?: boolean
}

const NO_CONVERSATION = 'У этой панели ещё нет беседы YeltoCode — перенести можно только «без истории».'

async function askForPlan(request: PageHandoffRequest): Promise<Planning> {
  if (!request.conversationId && !request.fromPaneId) return { note: NO_CONVERSATION }
  if (!knows('sessionPlan')) return { note: BRIDGE_UNAVAILABLE }
  try {
    const plan = await yelto.sessionPlan(request)
    if (plan.ok) return { plan }
    return { note: plan.error || 'Перенести эту беседу не вышло.', rewritten: plan.rewritten }
  } catch (error) {
    return { note: messageOf(error) }
  }
}

/** Plans a hand-off or a copy, and runs it. */
export function useHandoff({ conversationId = '', target, paneId, fromPaneId, onDone }: Handoff) {
  const { provider } = target
  const cwd = useStore(({ workspaces }) => {
    const place = findPane(workspaces, paneId)
    return place && (place.pane.cwd || place.workspace.root)
  })
  const accountId = useStore(({ workspaces }) => findPane(workspaces, paneId)?.pane.accountId)
  const request = useMemo(
    () => provider && { conversationId, to: provider, paneId, fromPaneId, accountId, cwd },
    [conversationId, provider, paneId, fromPaneId, accountId, cwd],
  )
  const [answer, setAnswer] = useState<Planning & { request: PageHandoffRequest }>()
  const [running, setRunning] = useState(false)
  /** Outlives the plan: a session that was split off takes the pane into another conversation. */
  const [refusal, setRefusal] = useState('')
  const isShown = useIsShown()

  useEffect(() => {
    // Splitting off a branch moves the pane to another conversation while it is handed on.
    if (!request || running) return
    let current = true
    void askForPlan(request).then((planning) => current && setAnswer({ ...planning, request }))
    return () => {
      current = false
    }
  }, [request, running])

  const planning: Planning = answer && answer.request === request ? answer : { loading: !!request }

  /** The pane may have to be restarted where this window does not show it, which takes a moment. */
  async function finish(result?: HandoffResult): Promise<void> {
    setRunning(true)
    await onDone(result, planning.plan)
    setRunning(false)
  }

  async function carry(): Promise<void> {
    if (!request) return
    // He has read that a turn which is under way will be cut off.
    const mayCutOff = isInTurn(paneId)
    setRunning(true)
    setRefusal('')
    if (!(await mayRestart(paneId))) return setRunning(false)
    const move = fromPaneId ? transferConversation : handoffConversation
    const result = await move({ ...request, asBranch: planning.rewritten })
    // The first prompt of the new program waits for the restart already.
    const isTooLate = !mayCutOff && !result.patch?.seedPrompt && isInTurn(paneId)
    if (result.ok && !isTooLate) return finish(result)
    setRunning(false)
    const reason = result.ok ? TURN_BEGAN : result.error || 'Перенести беседу не вышло.'
    if (isShown.current) setRefusal(reason)
    else tellOutcome(paneId, 'не выполнен', reason)
  }

  async function goOn(): Promise<void> {
    setRunning(true)
    if (await mayRestart(paneId)) await finish()
    else setRunning(false)
  }

  return { ...planning, note: refusal || planning.note, running, carry, goOn }
}
