import type { Subsystem } from '#main/base/subsystem'
import { serialQueue } from '#shared/base'
import {
  checkedName,
  createMemory,
  deleteMemory,
  initMemory,
  listedName,
  listMemory,
  readMemory,
  rescueMemory,
  writeMemory,
} from './notes.ts'
import { startMemoryServer } from './server.ts'

/** The notes that a project keeps for people and agents alike. */
export function createProjectNotes() {
  // In turn: a note that is opened right after it was left has to read as it was saved, and two writes of one note
  // must not mix.
  const { run, settled } = serialQueue()
  let stopServer: (() => void) | undefined

  async function startServer() {
    try {
      stopServer ??= await startMemoryServer(run)
    } catch (error) {
      console.error('memory-сервер не запустился:', error)
    }
  }

  return {
    requests: {
      'memory:list': (root) => run(() => listMemory(root)),
      'memory:init': (root) => run(() => initMemory(root)),
      'memory:read': (root, name) => run(async () => readMemory(root, await listedName(root, name))),
      'memory:delete': (root, name) => run(async () => deleteMemory(root, await listedName(root, name))),
      'memory:write': (root, name, content) =>
        run(async () => writeMemory(root, await listedName(root, name), content)),
      'memory:rescue': (root, name, content, base) =>
        run(async () => rescueMemory(root, await listedName(root, name), content, base)),
      'memory:create': (root, typed, content) =>
        run(async () => {
          const name = checkedName(typed)
          return (await createMemory(root, name, content)) ?? name
        }),
    },
    start: [{ name: 'memory', needs: ['window'], run: startServer }],
    quit: {
      finals: [
        { name: 'memoryServer', run: () => stopServer?.() },
        // Pages hand over their edits as they close, which is after the saves have begun.
        { name: 'notes', run: settled },
      ],
    },
  } satisfies Subsystem
}
