import { Worker } from 'node:worker_threads'
import type { XDisplay } from '../protocol/x11.ts'
import { type HoldWindow, hold } from './x11-hold.ts'

/** Holds one window in a thread, until the result is called: from then on the window is held here. */
export function holdInThread(program: string, x: XDisplay): HoldWindow {
  return (mark) => {
    const worker = new Worker(program, { workerData: mark })
    worker.unref()
    const found = new Promise<number | undefined>((resolve) => {
      worker.on('message', resolve)
      worker.on('error', (error) => {
        console.error('[desktop] окно показано раньше времени:', error)
        resolve(undefined)
      })
    })
    return async () => {
      worker.postMessage('claim')
      const id = await found
      const held = id === undefined ? undefined : hold(x, id, { taken: true })
      await worker.terminate()
      return held
    }
  }
}
