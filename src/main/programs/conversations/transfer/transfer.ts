import { profileEnv } from '#main/base/platform'
import { serialQueues } from '#shared/base'
import { newConversationId } from '#shared/programs/canon'
import type { BridgeProgress } from '#shared/programs/conversations'
import { derivedConversationId } from '../providers.ts'
import type { BridgeConfig, HandoffRequest } from '../types.ts'
import type { Run } from './run.ts'

interface BridgeDeps extends Pick<Run, 'adapters' | 'links' | 'sidecars' | 'isPaneAlive' | 'isLimitLine'> {
  config(): BridgeConfig
  progress(event: BridgeProgress): void
}

const operations = () => import('./operations.ts')
type Operations = Awaited<ReturnType<typeof operations>>

/** Moves conversations between the programs' sessions. Whatever changes one conversation runs one at a time. */
export function createTransfer({ config, progress, ...parts }: BridgeDeps) {
  const queues = serialQueues()

  async function resolveConversationId({ conversationId, from }: HandoffRequest): Promise<string> {
    if (conversationId) return conversationId
    if (!from) return newConversationId()
    return (await parts.links.findByNativeSession(from))?.conversationId ?? derivedConversationId(from)
  }

  const runOf = (conversationId: string, req: Run['req'], progress: Run['progress']): Run => ({
    ...parts,
    conversationId,
    cfg: config(),
    req: { ...req, env: { ...profileEnv(), ...req.env } },
    progress,
  })

  /** Progress that has begun is brought to its end, however the work ends: pages show it until then. */
  function serialize<T>(conversationId: string, req: Run['req'], work: (all: Operations, run: Run) => Promise<T>) {
    return queues.run(conversationId, async () => {
      let last: number | undefined
      const run = runOf(conversationId, req, (phase, done, total) => {
        last = Math.max(1, total)
        progress({ conversationId, phase, done, total: last })
      })
      try {
        return await work(await operations(), run)
      } finally {
        if (last) progress({ conversationId, phase: 'write', done: last, total: last })
      }
    })
  }

  return {
    async planHandoff(request: HandoffRequest) {
      const run = runOf(await resolveConversationId(request), request, () => {})
      return (await operations()).planHandoff(run, request.to)
    },
    splitSource: async (request: HandoffRequest) =>
      serialize(await resolveConversationId(request), request, (all, run) => all.splitSource(run)),
    handoff: async (request: HandoffRequest) =>
      serialize(await resolveConversationId(request), request, (all, run) => all.handoff(run, request.to)),
    transferCopy: async (request: HandoffRequest) =>
      serialize(await resolveConversationId(request), request, (all, run) => all.transferCopy(run, request.to)),
    syncConversation: (conversationId: string) =>
      serialize(conversationId, {}, (all, run) => all.syncConversation(run)),
    repairConversation: (conversationId: string) =>
      serialize(conversationId, {}, (all, run) => all.repairConversation(run)),
    /** Waits its turn: a hand-off under way would bring half of the link back. */
    forgetConversation: (conversationId: string) =>
      queues.run(conversationId, () => parts.links.forgetConversation(conversationId)),
  }
}
