// What the protocol does not tell of a tab, a tiny extension of ours does: title, icon, sound and zoom. It also sets
// which requests the engine refuses, and which go through a proxy.

import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { withDeadline } from '#shared/base'
import type { DevTools } from '../protocol/devtools.ts'
import { type TabCommand, type TabFacts, watchTabs } from './tab-extension.in-page.ts'

const BINDING = 'yeltoTabs'
/** Told once it takes commands. */
const STARTED = 'started'
/** Pages wait for their rules meanwhile. */
const START_MS = 30_000
export const WORKER_FILE = 'yelto-tabs.js'

const MANIFEST = {
  manifest_version: 3,
  name: 'YeltoCode',
  version: '1',
  permissions: ['tabs', 'debugger', 'browsingData', 'declarativeNetRequest', 'proxy'],
  host_permissions: ['<all_urls>'],
  background: { service_worker: WORKER_FILE },
}

export async function writeTabExtension(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(MANIFEST))
  await writeFile(join(folder, WORKER_FILE), `const run = (${watchTabs})('${BINDING}'); ${BINDING}('${STARTED}')`)
  return folder
}

export interface TabExtensionDeps {
  devtools: DevTools
  /** Of its worker, which still waits for its start. An attached worker is never put to sleep. */
  sessionId: string
  onFacts(targetId: string, facts: TabFacts): void
  /** The extension's process has died, and starts again only for an event that the extension listens to. */
  wake(): void
}

export function connectTabExtension({ devtools, sessionId, onFacts, wake }: TabExtensionDeps) {
  const worker = devtools.session(sessionId)

  function connect(): Promise<unknown> {
    const started = new Promise<void>((resolve) =>
      worker.on('Runtime.bindingCalled', ({ payload }) => {
        if (payload === STARTED) resolve()
        else onFacts(...(JSON.parse(payload) as [string, TabFacts]))
      }),
    )
    worker.on('Inspector.targetCrashed', () => {
      // Refuses what it was asked last, which is asked again. The engine keeps the rules that it has set.
      devtools.drop(sessionId)
      connected = connect()
      wake()
    })
    const connecting = Promise.all([
      worker.send('Runtime.enable'),
      worker.send('Runtime.addBinding', { name: BINDING }),
      worker.send('Runtime.runIfWaitingForDebugger'),
      started,
    ])
    connecting.catch(() => {}) // told to whoever asks for something
    return connecting
  }

  let connected = connect()
  return async function tell(command: TabCommand): Promise<void> {
    const asked = connected
    await withDeadline(asked, START_MS, () => Promise.reject(new Error('расширение вкладок не отвечает')))
    const evaluate = { expression: `run(${JSON.stringify(command)})`, awaitPromise: true }
    const answer = await worker.send('Runtime.evaluate', evaluate).catch((error) => {
      if (asked === connected) throw error
    })
    if (!answer) return tell(command)
    const { exceptionDetails } = answer
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  }
}
