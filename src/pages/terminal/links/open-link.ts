import { record } from '#pages/kit/system'
import { normalizeUrl } from '#shared/paths'

/** Opens an address from a terminal's output in the user's own browser. */
export function openLink(rawUrl: string): void {
  const url = normalizeUrl(rawUrl)
  if (!url) return
  yelto.openExternal?.(url)
  record('link_opened', { target: 'external' })
}
