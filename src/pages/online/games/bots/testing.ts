import { vi } from 'vitest'
import { type Thought, think } from './thinking.ts'

/** Tests have no workers: the bots think on the test's own thread, and answer a moment later all the same. */
export function stubBotThread(): void {
  class Thread {
    onmessage?: (event: { data: unknown }) => void
    postMessage(thought: Thought) {
      void Promise.resolve().then(() => this.onmessage?.({ data: think(structuredClone(thought)) }))
    }
    terminate() {}
  }
  vi.stubGlobal('Worker', Thread)
}
