const ADDRESS = /^(?:https?:\/\/)?((?:[\p{L}\d-]+\.)+\p{L}{2,})(?::\d+)?(?:$|[/?#])/iu

const withoutWww = (host: string): string => host.toLowerCase().replace(/^www\./, '')

/** The host that a link leads to, when its visible text names another one. */
export function oscLinkMismatch(visibleText: string, uri: string): string | undefined {
  const shown = ADDRESS.exec(visibleText.trim())?.[1]
  if (!shown || /\s/.test(visibleText.trim()) || !URL.canParse(uri)) return
  const { hostname } = new URL(uri)
  // The parser writes names in other alphabets the way that the network does.
  const shownHost = URL.canParse(`http://${shown}`) ? new URL(`http://${shown}`).hostname : shown
  return withoutWww(shownHost) === withoutWww(hostname) ? undefined : hostname
}
