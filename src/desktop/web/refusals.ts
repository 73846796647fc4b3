// Tells when a page or worker wanted to reach a local address and was refused. Only what the user can allow counts: the
// engine refuses insecure pages whatever he says.

import type { Session } from '../protocol/devtools.ts'

export interface RefusalDeps {
  /** Whether the URL is a local address to which the user may let a site. */
  canAllow(url: string): boolean
  /** The engine does not tell a page's socket why it failed. */
  isSocketRefused(url: string): Promise<boolean>
  tell(): void
}

export function watchRefusals(session: Session, { canAllow, isSocketRefused, tell }: RefusalDeps) {
  const local = new Set<string>()
  const sockets = new Map<string, string>()
  session.on('Network.requestWillBeSent', ({ requestId, request }) => canAllow(request.url) && local.add(requestId))
  session.on('Network.loadingFinished', ({ requestId }) => local.delete(requestId))
  session.on('Network.loadingFailed', ({ requestId, errorText, corsErrorStatus }) => {
    // Behind a proxy our own rules refuse it.
    const byRules = local.delete(requestId) && errorText === 'net::ERR_BLOCKED_BY_CLIENT'
    if (byRules || corsErrorStatus?.corsError === 'LocalNetworkAccessPermissionDenied') tell()
  })
  session.on('Network.webSocketCreated', ({ requestId, url }) => sockets.set(requestId, url))
  session.on('Network.webSocketClosed', ({ requestId }) => sockets.delete(requestId))
  session.on('Network.webSocketFrameError', async ({ requestId, errorMessage }) => {
    const url = sockets.get(requestId)
    if (/LOCAL_NETWORK_ACCESS/.test(errorMessage) || (url && (await isSocketRefused(url)))) tell()
  })
}
