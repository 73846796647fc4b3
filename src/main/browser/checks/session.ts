import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Download, PartitionRules, WebHost } from '#desktop'
import { CdpDriver } from '#main/browser/automation'
import { withDeadline } from '#shared/base'
import type { BrowserScenario } from '#shared/browser'
import type { CheckSession, Downloaded } from './steps.ts'

const PREFIX = 'check-'

/** Of runs that the end of the application cut off. */
export async function removeLeftSessions(web: WebHost, rules: PartitionRules): Promise<void> {
  for (const { name } of await web.stored())
    if (name.startsWith(PREFIX)) await web.partition(name, rules).erase({ keepFolder: false })
}

/**
 * A fresh browser for one run. Its storage is gone afterwards, and its page leaves the allowed sites neither by itself
 * nor by a click.
 */
export async function openBrowserCheckSession(
  web: WebHost,
  rules: PartitionRules,
  { allowedOrigins, viewport }: BrowserScenario,
): Promise<CheckSession> {
  const folder = await mkdtemp(join(tmpdir(), 'yelto-check-'))
  const partition = web.partition(`${PREFIX}${randomUUID()}`, {
    ...rules,
    allowsRequest: (request) =>
      rules.allowsRequest(request) &&
      (request.type !== 'mainFrame' || allowedOrigins.includes(new URL(request.url).origin)),
  })
  let downloads = 0
  let arrive = (_file: Promise<Downloaded>) => {}
  async function take({ name, done }: Download): Promise<Downloaded> {
    const outcome = await done
    if (typeof outcome === 'string') throw new Error(`the download of ${name} did not end well`)
    return { name, path: outcome.path }
  }
  const view = partition.createView({
    windowOpen: () => {},
    download(download) {
      const path = join(folder, String(++downloads))
      const file = take(download)
      file.catch(() => {}) // no step may be waiting for the file
      arrive(file)
      return path
    },
    login: async () => undefined,
    dialog: async (question, signal) => driver.answerDialog(question, signal) ?? { accept: false },
  })
  const driver = new CdpDriver({ paneId: '', tabId: '', page: () => view, screen: viewport })
  return {
    driver,
    url: view.url,
    nextDownload: (ms) =>
      withDeadline(
        new Promise<Downloaded>((resolve) => {
          arrive = resolve
        }),
        ms,
        () => {
          throw new Error('no download came')
        },
      ),
    async close() {
      driver.dispose()
      view.close()
      await Promise.all([partition.erase({ keepFolder: false }), rm(folder, { recursive: true, force: true })])
    },
  }
}
