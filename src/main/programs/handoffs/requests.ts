import type { Subsystem } from '#main/base/subsystem'
import type { Conversations, HandoffRequest } from '#main/programs/conversations'
import { objectOrEmpty, oneOf, text } from '#shared/base'
import {
  emptyPlan,
  failedHandoff,
  failedSync,
  type HandoffResult,
  type SessionList,
  sessionErrorText,
} from '#shared/programs/conversations'
import { agentForProvider, PROVIDER_IDS } from '#shared/programs/sessions'
import type { Pane } from '#shared/window/state'
import type { Seeds } from './seeds.ts'
import { type CodexAccounts, listForPage } from './session-list.ts'

/** For `catch`: no request of these fails on the page. The failure is logged, and the answer has the usual form. */
const logged =
  <Answer>(what: string, answer: (error: string) => Answer) =>
  (error: unknown): Answer => {
    console.error(`[session] ${what}:`, error)
    return answer(sessionErrorText(error))
  }

const idOf = (raw: unknown): string => text(objectOrEmpty(raw).conversationId)

function failedHandoffPlan(raw: unknown, error: string) {
  const { to, cwd } = objectOrEmpty(raw)
  const provider = oneOf(PROVIDER_IDS, 'generic')(to)
  const plan = emptyPlan(idOf(raw), { provider, level: 'digest', verifiedAgainst: 'n/a' })
  return { ...plan, code: 'failed' as const, error, cwd: text(cwd) }
}

export function sessionRequests(
  conversations: Conversations,
  seeds: Pick<Seeds, 'stashSeed'>,
  accounts: CodexAccounts,
  accountStoreEnv: (pane: Pick<Pane, 'agent' | 'accountId'>) => Record<string, string>,
  savedPanes: () => Promise<readonly Pane[]>,
) {
  /** What the pane will run, also while nothing runs in it. A shell takes over the program of the pane dropped onto it. */
  async function commandFor({ to, paneId, fromPaneId }: HandoffRequest): Promise<string | undefined> {
    // The other programs have commands of their own.
    if (to !== 'generic') return undefined
    const panes = await savedPanes()
    const [target, source] = [paneId, fromPaneId].map((wanted) => panes.find(({ id }) => id === wanted))
    return (target?.agent === 'shell' ? undefined : target?.customCommand) || source?.customCommand
  }

  /** For a page that has no list yet: listing thousands of sessions takes longer than the user should wait. */
  let lastList: { request: string; list: SessionList } | undefined

  async function prepared(raw: unknown) {
    const request = await conversations.prepareHandoffRequest(raw)
    const { to, accountId } = request
    const customCommand = request.customCommand ?? (await commandFor(request))
    // The pane will start as the page names it, whatever it runs now.
    return { ...request, customCommand, env: accountStoreEnv({ agent: agentForProvider(to), accountId }) }
  }

  async function move(raw: unknown, operation: 'handoff' | 'transferCopy'): Promise<HandoffResult> {
    const request = await prepared(raw)
    if (operation === 'transferCopy' && !request.fromPaneId) {
      return failedHandoff(idOf(raw), 'no-source', 'Не указана панель-источник беседы.')
    }
    const result = await conversations[operation](request)
    // Before the answer: on that the page restarts the pane.
    if (result.ok) seeds.stashSeed(request.paneId, result.patch)
    return result
  }
  const failedMove = (raw: unknown) => (error: string) => failedHandoff(idOf(raw), 'failed', error)
  const failedSyncOf = (conversationId: string) => (error: string) => failedSync(conversationId, 'failed', error)

  return {
    async 'session:list'(root, all, options) {
      const request = { root, all, ...options }
      try {
        const list = await listForPage(conversations.lists, accounts, request)
        lastList = { request: JSON.stringify(request), list }
        return list
      } catch (error) {
        return logged('список сессий не собрался', () => ({ exists: false, sessions: [], degraded: true }))(error)
      }
    },
    'session:lastList': (root, all, options) =>
      lastList?.request === JSON.stringify({ root, all, ...options }) ? lastList.list : null,
    'session:links': (id) => conversations.getLink(id).catch(logged('чтение реестра связей не удалось', () => null)),
    'session:plan': (raw) =>
      prepared(raw)
        .then(conversations.planHandoff)
        .catch(logged('план переноса не собрался', (error) => failedHandoffPlan(raw, error))),
    'session:handoff': (raw) => move(raw, 'handoff').catch(logged('перенос беседы не удался', failedMove(raw))),
    'session:transfer': (raw) => move(raw, 'transferCopy').catch(logged('копия беседы не удалась', failedMove(raw))),
    'session:sync': (id) =>
      conversations.syncConversation(id).catch(logged('досинхронизация не удалась', failedSyncOf(id))),
    'session:repair': (id) =>
      conversations.repairConversation(id).catch(logged('починка связей не удалась', failedSyncOf(id))),
    'session:label': (id, patch) => conversations.setLabel(id, patch).catch(logged('метка не записалась', () => false)),
    async 'session:forget'(id) {
      if (id) await conversations.forgetConversation(id).catch(logged('забыть связь не удалось', () => {}))
    },
  } satisfies Subsystem['requests']
}
