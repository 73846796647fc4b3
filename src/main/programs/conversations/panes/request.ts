// From what a page asks to what the bridge needs.

import { isAbsolute } from 'node:path'
import { paneId as asPaneId, objectOrEmpty, oneOf, textOrEmpty } from '#shared/base'
import { type NativeSession, safeConversationId } from '#shared/programs/conversations'
import { PROVIDER_IDS } from '#shared/programs/sessions'
import { derivedConversationId, nativeOf, sameSession } from '../providers.ts'
import type { HandoffRequest } from '../types.ts'
import { type PaneLinkDeps, type PaneLinks, sourceOfPane } from './pane-links.ts'

const ACCOUNT_ID_RE = /^[\w.:-]{1,64}$/
const SESSION_ID_RE = /^[\w-]{6,128}$/

type RequestDeps = Pick<PaneLinkDeps, 'links' | 'lists' | 'locate'> & { panes: PaneLinks }

const trimmed = (value: unknown): string => textOrEmpty(value).trim()
const matching = (pattern: RegExp, value: unknown) => (pattern.test(trimmed(value)) ? trimmed(value) : undefined)

function nativeHint(value: unknown): NativeSession | undefined {
  const raw = objectOrEmpty(value)
  const provider = oneOf(PROVIDER_IDS, undefined)(trimmed(raw.provider))
  const sessionId = matching(SESSION_ID_RE, raw.sessionId)
  return provider && sessionId ? { provider, sessionId } : undefined
}

/** Drops every field that a page may not set: a command, a store or a file named by it would be run or written. */
export function sanitizeHandoffRequest(value: unknown): HandoffRequest {
  const raw = objectOrEmpty(value)
  const paneId = asPaneId(trimmed(raw.paneId)) || undefined
  const fromPaneId = asPaneId(trimmed(raw.fromPaneId)) || undefined
  const cwd = trimmed(raw.cwd)
  return {
    conversationId: safeConversationId(raw.conversationId),
    to: oneOf(PROVIDER_IDS, 'generic')(trimmed(raw.to)),
    withoutHistory: raw.withoutHistory === true,
    asBranch: raw.asBranch === true,
    paneId,
    fromPaneId: fromPaneId === paneId ? undefined : fromPaneId,
    cwd: isAbsolute(cwd) && !cwd.includes('\0') ? cwd : undefined,
    accountId: matching(ACCOUNT_ID_RE, raw.accountId),
    native: nativeHint(raw.native),
  }
}

/** The session of a conversation that has no link: by the page's hint, by the last list, or by listing anew. */
async function listedSession({ lists, locate }: RequestDeps, request: HandoffRequest, hint?: NativeSession) {
  const { conversationId = '', cwd = '', env } = request
  const listed = lists.listedSource(conversationId)
  if (hint && derivedConversationId(hint) === conversationId) {
    const place = listed && sameSession(listed, hint) ? listed : undefined
    const folder = place?.cwd || cwd
    return { ...hint, cwd: folder, home: place?.home, path: place?.path ?? (await locate(hint, { cwd: folder, env })) }
  }
  if (listed) return listed
  try {
    for (const all of [false, true]) {
      await lists.listAllSessions(cwd, all, { nativeRows: true, background: true, env })
      const found = lists.listedSource(conversationId)
      if (found) return found
    }
  } catch (error) {
    console.error('[session] источник беседы не найден по списку сессий', error)
  }
  return undefined
}

/** Adds what only the main process knows: the target pane's folder, store and command, and the source. */
export async function enrichHandoffRequest(
  deps: RequestDeps,
  { native, ...given }: HandoffRequest,
): Promise<HandoffRequest> {
  const { panes, links } = deps
  const target = panes.paneSession(given.paneId ?? '')
  const sourcePane = () => panes.paneSession(given.fromPaneId ?? given.paneId ?? '')
  const needsSource = async (conversationId = '') => !(await links.getLink(conversationId))?.links.length
  const request: HandoffRequest = {
    ...given,
    conversationId: given.conversationId || sourcePane()?.conversationId,
    cwd: target?.cwd || given.cwd || sourcePane()?.cwd,
    env: target?.storeEnv ?? given.env,
    customCommand: target?.customCommand ?? given.customCommand,
  }
  const pane = sourcePane()
  if (!(await needsSource(request.conversationId))) return { ...request, inPane: pane && nativeOf(pane) }

  const isOwn = pane !== undefined && pane.conversationId === request.conversationId
  if (isOwn && (pane.sessionId || (await panes.adoptPaneSession(pane.paneId)))) {
    return { ...request, conversationId: pane.conversationId, from: sourceOfPane(pane) }
  }
  const from = request.conversationId ? await listedSession(deps, request, native) : undefined
  return { ...request, from, cwd: request.cwd || from?.cwd }
}
