import { once } from 'node:events'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { guardLoopbackPort } from '#main/base/platform'
import { connectThreads } from '#main/base/timing'
import type { BridgeHost, BridgeView, HostedBridge } from './host.ts'
import type { BridgeThread } from './worker.ts'

/**
 * Runs the bridge in a thread of its own: fifty agents that stream their answers would otherwise hold up every key that
 * the user presses. `dist` is the folder of the built programs.
 */
export function createBridgeThread(dist: string, host: BridgeHost, view: () => BridgeView): HostedBridge {
  let running: { worker: Worker; call: ReturnType<typeof connectThreads<BridgeThread>>['call'] } | undefined
  let port = 0
  let closed = false

  function start() {
    const worker = new Worker(join(dist, 'router-bridge.js'), { workerData: view() })
    const { call, lose } = connectThreads<BridgeThread>(worker, { ...host })
    worker.on('error', (error) => console.error('[router] мост упал:', error))
    worker.on('exit', () => {
      const lost = port
      running = undefined
      port = 0
      lose(new Error('мост остановлен'))
      // Agents that work through it know only this port.
      if (lost && !closed) listen(lost).catch((error) => console.error('[router] мост не вернулся:', error))
    })
    running = { worker, call }
    return running
  }

  async function listen(wanted: number): Promise<void> {
    const { worker, call } = running ?? start()
    await call('listen', wanted)
    port = wanted
    guardLoopbackPort(port, once(worker, 'exit'))
  }

  return {
    port: () => port,
    listen,
    async close() {
      closed = true
      await running?.worker.terminate()
    },
    async show() {
      // A worker that ends meanwhile gets the present view when it starts again.
      await running?.call('show', view()).catch(() => {})
    },
  }
}
