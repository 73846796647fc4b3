import { knows } from '#pages/kit/system'
import { findPane } from '#pages/model/records'
import { isInTurn, mayRestart } from '#pages/model/statuses'
import { drawsWorkspace, gotoPane, useStore } from '#pages/model/workspaces'
import { restartPane } from '#pages/programs/terminal'
import { folderKey, sameFolder } from '#shared/base'
import { accountOfSession, type HandoffResult, type SessionListRow } from '#shared/programs/conversations'
import { type ProviderId, providerOfPane } from '#shared/programs/sessions'
import type { Pane, Workspace } from '#shared/window/state'
import { switchPane, TURN_BEGAN, targetFor } from '../handoff/switch-pane.ts'
import { PROVIDERS } from '../programs.ts'
import { handoffConversation, syncConversation } from '../store/operations.ts'
import { BRIDGE_UNAVAILABLE } from '../store/store.ts'

/** A pane of another workspace holds the conversation: the user decides whether to go there. */
export interface Elsewhere {
  workspaceId: string
  workspaceName: string
  archived: boolean
  /** That pane runs another program. */
  switchAgent: boolean
}

export interface OpenSessionResult {
  ok: boolean
  error?: string
  elsewhere?: Elsewhere
  openedIn?: { workspaceId: string; workspaceName: string }
  warnings?: readonly string[]
  cancelled?: boolean
}

export const OPEN_CANCELLED = 'Открытие отменено.'

interface OpenSessionOptions {
  allowElsewhere?: boolean
  /** Whether the caller gave up meanwhile. */
  cancelled?(): boolean
}

export const holds = (session: SessionListRow) => (pane: Pane) =>
  (!!session.conversationId && pane.conversationId === session.conversationId) ||
  [{ provider: session.provider, sessionId: session.id }, ...(session.links ?? [])].some(
    ({ provider, sessionId }) =>
      pane.agent === PROVIDERS[provider].agent && [pane.agentSessionId, pane.copyOf].includes(sessionId),
  )

interface Place {
  target: Workspace
  /** For the new pane, when the workspace works elsewhere. */
  cwd?: string
  /** Why the session does not go on where it began. */
  warning?: string
  /** For a session of another project, which none of the open workspaces has. */
  hint?: string
}

/** The workspace whose project a session belongs to, also when it began in a copy. Without its folder it goes on where the user is. */
export async function placeFor({ cwd: began }: Pick<SessionListRow, 'cwd'>, workspace: Workspace): Promise<Place> {
  if (!began || sameFolder(began, workspace.root)) return { target: workspace }
  // A folder that can't be asked about may well be there.
  const itself = { folder: began, project: began }
  const { folder, project } = await yelto.parallelPlaceToGoOn(began).catch(() => itself)
  if (!folder) {
    return { target: workspace, warning: `Папки ${began} больше нет: беседа продолжится в «${workspace.name}».` }
  }
  const open = [workspace, ...useStore.getState().workspaces.filter(({ archived }) => !archived)]
  const workspaceAt = (place: string) => open.find(({ root }) => sameFolder(root, place))
  const target = workspaceAt(folder) ?? workspaceAt(project)
  if (target) return sameFolder(folder, target.root) ? { target } : { target, cwd: folder }
  const isWithin = (place: string) => folderKey(place).startsWith(`${folderKey(workspace.root)}/`)
  if (isWithin(folder) || isWithin(project)) return { target: workspace, cwd: folder }
  // He may have copied the project, and would look for the new work in vain.
  const hint = `Беседа продолжится в своей папке ${folder}, а не в «${workspace.name}».`
  return { target: workspace, cwd: folder, hint }
}

/** The window of a single workspace changes the programs of its panes itself. In the archive nothing runs. */
function refuseElsewhere({ id, archived }: Workspace, pane: Pane): OpenSessionResult | undefined {
  if (archived || drawsWorkspace(id) || !useStore.getState().poppedOut.includes(id)) return undefined
  gotoPane(id, pane.id)
  return { ok: false, error: 'Сессия открыта в отдельном окне. Переключите агента в том окне.' }
}

/** A workspace that is opened only now shows its terminals a moment later. */
const MOUNT_CHECK_MS = 100
const MOUNT_CHECKS = 50

/** Until the pane is restarted, its old program would go on under the new one's name. */
async function restart(paneId: string, respawn: (paneId: string) => unknown): Promise<void> {
  if (respawn(paneId) || !(await yelto.ptyHas(paneId))) return
  for (let checks = 0; checks < MOUNT_CHECKS && !respawn(paneId); checks++) {
    await new Promise((resolve) => setTimeout(resolve, MOUNT_CHECK_MS))
  }
}

/** The program of the pane goes on in the session that the pane has now. */
async function restartIn({ id, archived }: Workspace, paneId: string, respawn: (paneId: string) => unknown) {
  if (drawsWorkspace(id)) await restart(paneId, respawn)
  else if (!archived) await restartPane(paneId)
}

async function holdsSession(conversationId: string, { id, provider }: SessionListRow): Promise<boolean> {
  const link = await yelto.sessionLinks(conversationId).catch(() => null)
  return link?.links.some((entry) => entry.provider === provider && entry.sessionId === id) ?? false
}

/**
 * Shows a stored conversation in the program that the user chose: in the pane that holds it, which may have to
 * change its program, or in a new one.
 */
export async function openSessionAs(
  session: SessionListRow,
  provider: ProviderId,
  workspace: Workspace,
  respawn: (paneId: string) => unknown,
  { allowElsewhere, cancelled }: OpenSessionOptions = {},
): Promise<OpenSessionResult> {
  const store = useStore.getState()
  const isHolder = holds(session)
  const owner = [workspace, ...store.workspaces].find(({ panes }) => panes.some(isHolder))
  const pane = owner?.panes.find(isHolder)

  if (owner && pane) {
    const runsIt = providerOfPane(pane) === provider
    if (owner.id !== workspace.id && !allowElsewhere) {
      const { id: workspaceId, name: workspaceName, archived = false } = owner
      return { ok: false, elsewhere: { workspaceId, workspaceName, archived, switchAgent: !runsIt } }
    }
    if (runsIt) {
      const sessionId = pane.agentSessionId ?? session.id
      store.openAgentSession(owner.id, provider, sessionId, session.title, session.conversationId)
      // He sees another one there since "/clear".
      const isLeft = !isInTurn(pane.id) && (await yelto.paneShowsUnbegunSession(pane.id).catch(() => false))
      if (!isLeft) return { ok: true }
      if (!(await mayRestart(pane.id))) return { ok: false, error: OPEN_CANCELLED }
      await restartIn(owner, pane.id, respawn)
      return { ok: true }
    }
    if (isInTurn(pane.id)) {
      return {
        ok: false,
        error: 'Дождитесь завершения текущего хода или остановите агента перед переключением.',
      }
    }
    const refusal = refuseElsewhere(owner, pane)
    if (refusal) return refusal
    if (!(await mayRestart(pane.id))) return { ok: false, error: OPEN_CANCELLED }
  }

  let place: Place = owner ? { target: owner } : await placeFor(session, workspace)
  if (cancelled?.()) return { ok: false, cancelled: true }

  function openNew(
    sessionId: string,
    conversationId: string | undefined,
    { link, warnings = [] }: Partial<HandoffResult> = {},
  ): OpenSessionResult {
    const { target, cwd, warning, hint = warning } = place
    const listed = sessionId === session.id ? session.accountId : undefined
    const how = { accountId: accountOfSession({ link, sessionId }) ?? listed }
    const paneId = store.openAgentSession(target.id, provider, sessionId, session.title, conversationId, cwd, how)
    if (!paneId) return { ok: false, error: 'Воркспейс уже закрыт: откройте сессию в другом.' }
    const opened = { ok: true, warnings: hint ? [hint, ...warnings] : warnings }
    if (target.id === workspace.id) return opened
    gotoPane(target.id, paneId)
    return { ...opened, openedIn: { workspaceId: target.id, workspaceName: target.name } }
  }

  const { conversationId, lastLaunch, behind } = session
  if (!knows('sessionHandoff') || !conversationId) {
    if (provider === session.provider) return openNew(session.id, conversationId)
    return { ok: false, error: BRIDGE_UNAVAILABLE }
  }

  // The user may have gone on in a program that he had moved it from: that is the conversation now. Of a pane it is known.
  const isElsewhere = lastLaunch !== undefined && lastLaunch.provider !== session.provider
  let parted: string | undefined
  let chosenId = conversationId
  if (!pane && (behind || isElsewhere)) {
    const { forkedTo, error } = await syncConversation(conversationId)
    // What opens now lacks what was said in the other part.
    if (forkedTo) parted = error
    // The work that the row shows doesn't give way to what was said beside it in a terminal.
    if (forkedTo && !isElsewhere && (await holdsSession(forkedTo, session))) chosenId = forkedTo
    if (cancelled?.()) return { ok: false, cancelled: true }
  }
  const answer = await handoffConversation({
    conversationId: chosenId,
    to: provider,
    paneId: pane?.id,
    cwd: pane?.cwd || owner?.root || place.cwd || place.target.root,
    accountId: pane?.accountId,
    native: { provider: session.provider, sessionId: session.id },
  })
  if (cancelled?.()) return { ok: false, cancelled: true }
  if (!answer.ok || !answer.sessionId) return { ok: false, error: answer.error || 'Не удалось открыть историю.' }
  const { sessionId, warnings } = answer
  // The user may have closed the pane meanwhile.
  const holder = pane && findPane(useStore.getState().workspaces, pane.id)
  if (!holder) {
    // The list was older than the conversation's last move, which may have led it into a copy of the project.
    const latest = sessionId !== session.id && answer.link?.links.find((entry) => entry.sessionId === sessionId)
    if (!owner && latest && latest.provider === session.provider) place = await placeFor(latest, workspace)
    return openNew(sessionId, answer.conversationId, parted ? { ...answer, warnings: [parted, ...warnings] } : answer)
  }

  if (isInTurn(holder.pane.id)) return { ok: false, error: TURN_BEGAN }
  const { workspace: home } = holder
  // The workspace may have changed its window meanwhile.
  const refusal = refuseElsewhere(home, holder.pane)
  if (refusal) return refusal
  switchPane(home.id, holder.pane.id, targetFor(provider), answer)
  gotoPane(home.id, holder.pane.id)
  await restartIn(home, holder.pane.id, respawn)
  return { ok: true, warnings }
}
