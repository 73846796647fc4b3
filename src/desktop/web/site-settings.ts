// The sites that may reach this machine and its network stand in the engine's own settings. What the protocol grants to a
// page it grants to every frame there, whoever made it; these settings leave that to the page.

import type { Session } from '../protocol/devtools.ts'
import { changeSiteSettings, type SiteSettings } from './site-settings.in-page.ts'

export const PERMISSIONS = ['loopback-network', 'local-network']

/** Without its port an origin would stand for all ports of the host, and could not be taken back on its own. */
const withPort = (origin: string) =>
  /:\d+$/.test(origin) ? origin : `${origin}:${origin.startsWith('https:') ? 443 : 80}`

/** For the engine's preferences, before it starts. */
export function storedSettings(allowed: readonly string[]) {
  const sites = Object.fromEntries(allowed.map((origin) => [`${withPort(origin)},*`, { setting: 1 }]))
  const exceptions = Object.fromEntries(PERMISSIONS.map((name) => [name.replace('-', '_'), sites]))
  return { profile: { content_settings: { exceptions } } }
}

/** For the running engine. `page` is an empty one, which is of no use afterwards. */
export async function applySiteSettings(page: Session, sites: readonly SiteSettings[]): Promise<void> {
  await page.send('Runtime.runIfWaitingForDebugger')
  await page.send('Page.navigate', { url: 'chrome://settings/' })
  const expression = `(${changeSiteSettings})(${JSON.stringify(sites)}, ${JSON.stringify(PERMISSIONS)})`
  const { exceptionDetails } = await page.send('Runtime.evaluate', { expression, awaitPromise: true })
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
}
