// Operations on conversations. None of them rejects: a failure is an answer like any other.

import { record } from '#pages/kit/system'
import { messageOf, without } from '#shared/base'
import {
  failedHandoff,
  failedSync,
  type HandoffResult,
  type LabelPatch,
  type PageHandoffRequest,
  type SyncResult,
} from '#shared/programs/conversations'
import { invalidateSessions } from './lists.ts'
import { BRIDGE_UNAVAILABLE, noteLink, useSessionStore } from './store.ts'

function markBusy(conversationId: string, step: 1 | -1): void {
  if (!conversationId) return
  useSessionStore.setState(({ busyIds }) => {
    const count = (busyIds[conversationId] ?? 0) + step
    return { busyIds: count > 0 ? { ...busyIds, [conversationId]: count } : without(busyIds, conversationId) }
  })
}

async function whileBusy<Result extends HandoffResult | SyncResult>(
  conversationId: string,
  call: () => Promise<Result> | undefined,
  failed: (error: string) => Result,
): Promise<Result> {
  markBusy(conversationId, 1)
  try {
    const result = (await call()) ?? failed(BRIDGE_UNAVAILABLE)
    noteLink(result.link)
    if (result.forkedTo) invalidateSessions(true)
    return result
  } catch (error) {
    return failed(messageOf(error))
  } finally {
    markBusy(conversationId, -1)
  }
}

const moving =
  (operation: 'sessionHandoff' | 'sessionTransfer', event: 'session_handoff' | 'session_transfer') =>
  async (request: PageHandoffRequest): Promise<HandoffResult> => {
    const { conversationId = '', to } = request
    const failed = (error: string) => failedHandoff(conversationId, 'failed', error)
    const result = await whileBusy(conversationId, () => yelto[operation](request), failed)
    if (result.ok) {
      record(event, { agent: to, count: result.messages })
      invalidateSessions()
    }
    return result
  }

export const handoffConversation = moving('sessionHandoff', 'session_handoff')
export const transferConversation = moving('sessionTransfer', 'session_transfer')

const runSync =
  (operation: 'sessionSync' | 'sessionRepair') =>
  (conversationId: string): Promise<SyncResult> =>
    whileBusy(
      conversationId,
      () => yelto[operation](conversationId),
      (error) => failedSync(conversationId, 'failed', error),
    )

export const syncConversation = runSync('sessionSync')
export const repairConversation = runSync('sessionRepair')

export function forgetConversation(conversationId: string): void {
  yelto.sessionForget(conversationId)
  useSessionStore.setState(({ links }) => ({ links: without(links, conversationId) }))
  invalidateSessions()
}

/** Whether the label was saved. */
export async function labelConversation(conversationId: string, patch: LabelPatch): Promise<boolean> {
  const saved = await yelto.sessionLabel(conversationId, patch).catch(() => false)
  if (saved) invalidateSessions(true)
  return !!saved
}

let probed = false

/** Once in the life of a page. Without an answer the likely programs are offered. */
export async function loadProviders(): Promise<void> {
  if (probed) return
  probed = true
  const providers = await yelto.sessionProviders().catch(() => undefined)
  if (providers) useSessionStore.setState({ providers })
}
