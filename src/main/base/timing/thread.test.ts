import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import { answerCall, callsInThread } from './thread.ts'

const calls = {
  copy(name: string) {
    throw Object.assign(new Error(`no room for ${name}`), { code: 'ENOSPC' })
  },
}

const thread = vi.hoisted(() => ({ workerData: undefined as unknown, post: (_message: unknown) => {} }))

/** One that runs here: its program would have to be built. */
vi.mock('node:worker_threads', () => ({
  Worker: class extends EventEmitter {
    constructor(_program: string, options: { workerData: unknown }) {
      super()
      thread.workerData = options.workerData
      thread.post = (message) => this.emit('message', structuredClone(message))
      setImmediate(() => answerCall(calls))
    }
  },
  parentPort: { postMessage: (message: unknown) => thread.post(message) },
  get workerData() {
    return thread.workerData
  },
}))

test('whoever has called a thread can tell a full disk from other failures there', async () => {
  const { copy } = callsInThread<typeof calls>('program.js', ['copy'])
  await expect(copy('a.js')).rejects.toMatchObject({ message: 'no room for a.js', code: 'ENOSPC' })
})
