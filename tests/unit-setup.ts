import { chmodSync, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { BroadcastChannel, MessageChannel } from 'node:worker_threads'
import { afterAll, afterEach } from 'vitest'
import { quietBridge } from '../src/bridge/quiet.ts'
import { PATIENCE_MS } from './patience.ts'
import { removeFolder } from './remove-folder.ts'

// What a test file leaves in the folder for temporary files goes with it.
const leftovers = mkdtempSync(join(tmpdir(), 'yu-'))
// Some tests act as a user without rights.
chmodSync(leftovers, 0o755)
const shared = process.env.TMPDIR
process.env.TMPDIR = leftovers
afterAll(() => {
  if (shared === undefined) delete process.env.TMPDIR
  else process.env.TMPDIR = shared
  removeFolder(leftovers)
})

// Tests start thousands of gits, and what those write needs to outlast no power cut.
process.env.GIT_TEST_FSYNC = '0'

// A page never runs without its bridge. This one serves nothing; a test that needs more calls `fakeBridge`.
globalThis.yelto = quietBridge({})

if (typeof document !== 'undefined') {
  /** Files that share a process must not hear each other. */
  class OwnChannel extends BroadcastChannel {
    constructor(name: string) {
      super(`${leftovers}:${name}`)
    }
  }
  // Browsers have the channels, the simulated one hasn't. Bytes of its files and of Node are of the same kind.
  const bytes = { Uint8Array: Object.getPrototypeOf(Buffer) }
  Object.assign(globalThis, { BroadcastChannel: OwnChannel, MessageChannel, ...bytes })
  Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })
  const { cleanup, configure } = await import('@testing-library/react')
  configure({ asyncUtilTimeout: PATIENCE_MS })
  afterEach(cleanup)
}
