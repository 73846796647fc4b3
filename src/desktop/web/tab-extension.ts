// What the protocol does not tell of a tab, a tiny extension of ours does: title, icon, sound and zoom. It also sets
// which requests the engine refuses, and which go through a proxy.

import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Session } from '../protocol/devtools.ts'
import { type TabCommand, type TabFacts, watchTabs } from './tab-extension.in-page.ts'

const BINDING = 'yeltoTabs'
/** Told once it takes commands. */
const STARTED = 'started'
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

/** `worker` still waits for its start. An attached worker is never put to sleep. */
export async function connectTabExtension(worker: Session, onFacts: (targetId: string, facts: TabFacts) => void) {
  const started = new Promise<void>((resolve) =>
    worker.on('Runtime.bindingCalled', ({ payload }) => {
      if (payload === STARTED) resolve()
      else onFacts(...(JSON.parse(payload) as [string, TabFacts]))
    }),
  )
  await Promise.all([
    worker.send('Runtime.enable'),
    worker.send('Runtime.addBinding', { name: BINDING }),
    worker.send('Runtime.runIfWaitingForDebugger'),
    started,
  ])
  return async (command: TabCommand): Promise<void> => {
    const expression = `run(${JSON.stringify(command)})`
    const { exceptionDetails } = await worker.send('Runtime.evaluate', { expression, awaitPromise: true })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  }
}
