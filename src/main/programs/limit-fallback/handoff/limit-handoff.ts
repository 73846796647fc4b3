import type { Conversations, PaneLink } from '#main/programs/conversations'
import type { Handoffs } from '#main/programs/handoffs'
import type { PaneHands } from '#main/programs/pane-hands'
import type { HandoffResult } from '#shared/programs/conversations'
import type { ProgramWith } from '#shared/programs/harness'
import { LIMIT_CONTINUATION_PROMPT, RESUME_TEXT } from '#shared/programs/harness'
import type { LimitCandidateSpec, LimitHandoffResult, LimitNotice } from '#shared/programs/limits'
import type { LaunchPatch } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'

const OTHER_SESSION = 'В панели уже другая беседа, поэтому перенесённая в ней не открыта.'
const AT_WORK = 'Агент в панели снова работает, поэтому беседа осталась в ней.'
const POOLED = 'Claude Pool управляет подписками внутри защищённого шлюза; смена токена панели запрещена.'

type AtLimit = Pick<Pane, 'changedAtLimit'>

export interface LimitHandoffDeps {
  pane(paneId: string): PaneLink | undefined
  conversations: Pick<Conversations, 'prepareHandoffRequest' | 'planHandoff' | 'handoff'>
  handoffs: Pick<Handoffs, 'seeds' | 'accountStoreEnv'>
  changePane: PaneHands['change']
  isAtWork(paneId: string): boolean
  /** Changes the pane's record only. */
  setOptions(change: { paneId: string; accountId: string; effort?: string } & AtLimit): Promise<unknown>
}

/** Has a pane at its limit go on elsewhere. Rejects with the reason for the user. */
export function createLimitHandoff(deps: LimitHandoffDeps) {
  const { conversations, handoffs, changePane } = deps

  /** The same session, with another model or account. */
  async function restart(
    pane: PaneLink,
    options: { model: string } | { accountId: string },
  ): Promise<LimitHandoffResult> {
    const { paneId, conversationId, sessionId } = pane
    const provider = pane.provider as ProgramWith<'limits'>
    // Before the restart, which delivers it.
    handoffs.seeds.stashSeed(paneId, {
      agent: provider,
      agentSessionId: sessionId,
      seedPrompt: RESUME_TEXT,
      seedReadyRequired: true,
    })
    const changedAtLimit = 'model' in options ? 'model' : 'accountId'
    const restarted = await changePane('setPaneOpts', { paneId, ...options, changedAtLimit, restart: true })
    const handoff: HandoffResult = { ok: true, conversationId, provider, sessionId, messages: 0, warnings: [] }
    return { ok: true, restarted, handoff }
  }

  async function move(
    pane: PaneLink,
    { provider, accountId }: LimitCandidateSpec,
    { text, resetsAt }: LimitNotice,
  ): Promise<LimitHandoffResult> {
    const { paneId } = pane
    // Some programs don't tell that a limit has ended their turn.
    const seemsAtWork = deps.isAtWork(paneId)
    const request = {
      ...(await conversations.prepareHandoffRequest({ paneId, to: provider })),
      env: handoffs.accountStoreEnv({ agent: provider, accountId }),
      accountId,
      customCommand: undefined,
      fork: true,
      purpose: 'continue' as const,
      crossAccount: provider === pane.provider,
      reason: {
        kind: 'limit' as const,
        provider: pane.provider,
        ...(text && { text }),
        ...(resetsAt !== undefined && { resetsAt }),
      },
    }
    const plan = await conversations.planHandoff(request)
    if (!plan.ok || plan.messages === 0) {
      throw new Error(plan.error || 'Нет сохранённого запроса для продолжения. Исходная панель сохранена.')
    }
    const first = await conversations.handoff(request)
    // It had parted from its copies in other programs, and is a conversation of its own now.
    const { forkedTo } = first
    const handoff = forkedTo ? await conversations.handoff({ ...request, conversationId: forkedTo }) : first
    const { sessionId } = handoff
    if (!handoff.ok) throw new Error(handoff.error || 'Не удалось перенести беседу.')
    if (!sessionId) throw new Error('История сохранена, но CLI не вернул сессию для запуска.')
    // The user may not have waited: what he has begun there since stays.
    const now = deps.pane(paneId)
    const isOther = now?.provider !== pane.provider || now.sessionId !== pane.sessionId
    if (now && pane.sessionId && isOther) throw new Error(OTHER_SESSION)
    if (!seemsAtWork && deps.isAtWork(paneId)) throw new Error(AT_WORK)
    const patch: LaunchPatch = handoff.patch ?? { agent: provider, agentSessionId: sessionId, resume: true }
    handoffs.seeds.stashSeed(paneId, {
      ...patch,
      agentSessionId: sessionId,
      seedPrompt: LIMIT_CONTINUATION_PROMPT,
      seedReadyRequired: true,
    })
    // The levels of effort differ between the programs.
    await deps.setOptions({
      paneId,
      accountId: accountId ?? '',
      changedAtLimit: 'accountId',
      ...(provider !== pane.provider && { effort: '' }),
    })
    const restarted = await changePane('switchPaneAgent', {
      paneId,
      agent: provider,
      // A pane that changes its program would lose the account.
      patch: { ...patch, accountId: accountId ?? '' },
    })
    return { ok: true, restarted, handoff }
  }

  return async (paneId: string, candidate: LimitCandidateSpec, limit: LimitNotice): Promise<LimitHandoffResult> => {
    const pane = deps.pane(paneId)
    if (!pane) throw new Error('Панель уже закрыта.')
    if (pane.storeEnv?.YELTO_CLAUDE_TERMINAL_POOL === '1') throw new Error(POOLED)
    const { kind, provider, model = '', accountId = '' } = candidate
    if (kind === 'model') {
      if (!pane.sessionId) throw new Error('У панели нет сессии для продолжения.')
      if (provider !== pane.provider) throw new Error('Смена модели возможна только внутри того же CLI.')
      return restart(pane, { model })
    }
    if (provider === 'claude' && pane.provider === 'claude') {
      if (!pane.sessionId) throw new Error('У панели нет сессии Claude для продолжения.')
      return restart(pane, { accountId })
    }
    return move(pane, candidate, limit)
  }
}
