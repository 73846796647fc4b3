// The bridge's thread.

import { parentPort, workerData } from 'node:worker_threads'
import { connectThreads } from '#main/base/timing'
import { type BridgeHost, type BridgeView, createHostedBridge } from './host.ts'

// One broken answer must not end those of all other agents.
process.on('uncaughtException', (error) => console.error('[router] мост:', error))

let view: BridgeView = workerData

const thread = {
  show(next: BridgeView) {
    view = next
  },
  listen: (port: number): Promise<void> => bridge.listen(port),
}

export type BridgeThread = typeof thread

const { call } = connectThreads<BridgeHost>(parentPort!, thread)

const bridge = createHostedBridge(
  {
    way: () => call('way'),
    key: () => call('key'),
    refreshKey: (refused) => call('refreshKey', refused),
    onTurn: () => void call('onTurn'),
  },
  () => view,
)
