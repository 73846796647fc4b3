import { originOf } from '#main/base/git'
import type { Subsystem } from '#main/base/subsystem'
import { serialQueues } from '#shared/base'
import { pathKey } from '#shared/platform'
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

export interface ProjectNotesDeps {
  /** Joins the notes of a project with those of its copies, in which agents work. Never rejects. */
  join(root: string): Promise<void>
}

/** The notes that a project keeps for people and agents alike. */
export function createProjectNotes({ join }: ProjectNotesDeps) {
  // In turn for each project with its copies: a note that is opened right after it was left has to read as it was saved,
  // and two writes of one note must not mix. Other projects don't wait: the disk of this one may be away.
  const queues = serialQueues()
  const ending = new AbortController()
  const ended = new Promise<void>((resolve) => ending.signal.addEventListener('abort', () => resolve()))
  /** When the application ends it has no time left to join the notes of many copies: what waits for that goes on at once. */
  const joined = async (root: string) => {
    if (!ending.signal.aborted) await Promise.race([join(root), ended])
  }
  const inProject = <T>(root: string, job: () => Promise<T>): Promise<T> =>
    queues.run(pathKey(originOf(root)), async () => {
      await joined(root)
      try {
        return await job()
      } finally {
        await joined(root)
      }
    })
  let stopServer: (() => void) | undefined

  async function startServer() {
    try {
      stopServer ??= await startMemoryServer(inProject)
    } catch (error) {
      console.error('memory-сервер не запустился:', error)
    }
  }

  return {
    requests: {
      'memory:list': (root) => inProject(root, () => listMemory(root)),
      'memory:init': (root) => inProject(root, () => initMemory(root)),
      'memory:read': (root, name) => inProject(root, async () => readMemory(root, await listedName(root, name))),
      'memory:delete': (root, name) => inProject(root, async () => deleteMemory(root, await listedName(root, name))),
      'memory:write': (root, name, content) =>
        inProject(root, async () => writeMemory(root, await listedName(root, name), content)),
      'memory:rescue': (root, name, content, base) =>
        inProject(root, async () => rescueMemory(root, await listedName(root, name), content, base)),
      'memory:create': (root, typed, content) =>
        inProject(root, async () => {
          const name = checkedName(typed)
          return (await createMemory(root, name, content)) ?? name
        }),
    },
    start: [{ name: 'memory', needs: ['window'], run: startServer }],
    quit: {
      first: [{ name: 'notes', run: () => ending.abort() }],
      finals: [
        { name: 'memoryServer', run: () => stopServer?.() },
        // Pages hand over their edits as they close, which is after the saves have begun.
        { name: 'notes', run: queues.settled },
      ],
    },
  } satisfies Subsystem
}
