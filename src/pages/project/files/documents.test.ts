import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type FakeBridge, fakeBridge } from '#bridge/testing'
import { showFile, useShownFiles } from '#pages/model/files'
import { useFiles } from './documents.ts'
import { dropUnseen } from './unseen.ts'
import { watchFiles } from './watch-files.ts'

const PATH = '/w/a'
const { open, edit, agree, save, discard, reload, follow } = useFiles.getState()
const doc = () => useFiles.getState().docs[PATH]

let disk: { text: string; mtime: number; truncated?: true } | undefined
/** Run once each, after the main process has done its work and before its answer arrives. */
let beforeAnswer: (() => unknown)[]
let main: FakeBridge

const agentWrites = (text: string) => {
  disk = { text, mtime: (disk?.mtime ?? 100) + 0.5 }
}
const agentDeletes = () => {
  disk = undefined
}
const answer = async <T>(value: T) => {
  await beforeAnswer.shift()?.()
  return value
}

beforeEach(async () => {
  disk = { text: 'old', mtime: 1 }
  beforeAnswer = []
  main = fakeBridge({
    fsRead: (path: string) =>
      answer(
        disk
          ? { ok: true, path, size: 1, ...disk }
          : { ok: false, path, size: 0, mtime: 0, error: 'ENOENT', missing: true },
      ),
    fsStat: async () => (disk ? { exists: true, kind: 'file', mtime: disk.mtime } : { exists: false }),
    async fsWrite(_: string, text: string, expected?: number) {
      if (expected !== undefined && expected !== disk?.mtime) return { ok: false, conflict: true, error: 'изменён' }
      agentWrites(text)
      return answer({ ok: true, mtime: disk!.mtime })
    },
    fsWatch: async () => {},
    fsUnwatch: async () => {},
  })
  useFiles.setState({ docs: {} })
  await open(PATH)
})

test.each([
  ['rewritten', () => agentWrites('agent')],
  ['deleted', () => agentDeletes()],
])('a draft whose file is %s is kept, and saved only by force', async (_, change) => {
  edit(PATH, 'mine')
  change()
  const left = disk
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'mine', conflict: true })
  await save(PATH)
  await reload(PATH)
  expect([doc()?.text, disk]).toEqual(['mine', left])
  await save(PATH, true)
  expect([doc()?.conflict, disk?.text]).toEqual([false, 'mine'])
})

test('a file with the same text as before is no conflict, whatever its time', async () => {
  edit(PATH, 'mine')
  agentWrites('old')
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'mine', conflict: false })
  agentWrites('old')
  await save(PATH)
  expect([doc()?.conflict, disk?.text]).toEqual([false, 'mine'])
  edit(PATH, 'mine too')
  agentWrites('mine too')
  await follow(PATH)
  expect(doc()).toMatchObject({ saved: 'mine too', conflict: false })
})

test('a file that was moved away and back is there again, and its draft no conflict', async () => {
  edit(PATH, 'mine')
  const moved = disk
  agentDeletes()
  await follow(PATH)
  expect(doc()?.conflict).toBe(true)
  disk = moved
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'mine', conflict: false })
})

test('a file that is away just while it is read is read when it is back', async () => {
  agentWrites('agent')
  const away = { ok: false, path: PATH, size: 0, mtime: 0, error: 'ENOENT', missing: true } as const
  vi.spyOn(yelto, 'fsRead').mockResolvedValueOnce(away)
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'old', error: 'ENOENT' })
  await follow(PATH)
  expect(doc()?.text).toBe('agent')
})

test('a save by force that waits for another one writes over nothing that comes meanwhile', async () => {
  edit(PATH, 'mine')
  beforeAnswer.push(() => {
    edit(PATH, 'mine too')
    void save(PATH, true)
    agentWrites('agent')
  })
  await save(PATH)
  expect([doc(), disk?.text]).toMatchObject([{ text: 'mine too', conflict: true }, 'agent'])
})

test('a save by force writes only over what the user could see, and leaves that as a step back', async () => {
  edit(PATH, 'mine')
  agentWrites('agent')
  await follow(PATH)
  agentWrites('agent, more')
  await save(PATH, true)
  expect([doc()?.disk?.text, disk?.text]).toEqual(['agent, more', 'agent, more'])
  await save(PATH, true)
  expect([doc(), disk?.text]).toMatchObject([{ replaced: 'agent, more', conflict: false }, 'mine'])
})

test('a conflict ends when the user has gone through the differences, or has taken over the whole text', async () => {
  edit(PATH, 'mine')
  agentWrites('agent')
  await follow(PATH)
  edit(PATH, 'agent, mine')
  agree(PATH)
  await save(PATH)
  expect([doc()?.conflict, disk?.text]).toEqual([false, 'agent, mine'])
  edit(PATH, 'mine')
  agentWrites('agent')
  await follow(PATH)
  edit(PATH, 'agent')
  expect(doc()).toMatchObject({ saved: 'agent', mtime: disk?.mtime, conflict: false })
})

test('a draft can be given up, also when its file is gone', async () => {
  edit(PATH, 'mine')
  await discard(PATH)
  expect(doc()?.text).toBe('old')
  edit(PATH, 'mine')
  agentDeletes()
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'mine', conflict: true, disk: undefined })
  await discard(PATH)
  expect(doc()).toMatchObject({ text: 'old', saved: 'old', conflict: false, error: 'ENOENT' })
})

test('only a forced read replaces a draft, and not one that is typed into meanwhile', async () => {
  edit(PATH, 'mine')
  agentWrites('agent')
  beforeAnswer = [() => edit(PATH, 'mine, more')]
  await reload(PATH, true)
  expect(doc()).toMatchObject({ text: 'mine, more', conflict: true })
  await reload(PATH, true)
  expect(doc()).toEqual({ path: PATH, text: 'agent', saved: 'agent', mtime: 1.5 })
})

test('what is typed while the draft is given up in another window stays, also when the file is gone', async () => {
  edit(PATH, 'mine')
  agentDeletes()
  beforeAnswer = [() => edit(PATH, 'mine, more')]
  useFiles.getState().takeOver(PATH, undefined)
  await vi.waitFor(() => expect(doc()?.error).toBe('ENOENT'))
  expect(doc()?.text).toBe('mine, more')
})

test('what is typed during a save stays an edit, and the save is no conflict', async () => {
  edit(PATH, 'mine')
  beforeAnswer = [() => edit(PATH, 'mine, more')]
  await save(PATH)
  await follow(PATH)
  expect(doc()).toMatchObject({ text: 'mine, more', saved: 'mine', conflict: false })
})

test('what is typed and saved during a save is saved too', async () => {
  edit(PATH, 'one')
  beforeAnswer = [
    async () => {
      edit(PATH, 'one, two')
      await save(PATH)
    },
  ]
  await save(PATH)
  expect([doc(), disk?.text]).toMatchObject([{ saved: 'one, two', conflict: false }, 'one, two'])
})

test('a change that is reported during a read is not missed', async () => {
  beforeAnswer = [
    () => {
      agentWrites('newer')
      return follow(PATH)
    },
  ]
  await reload(PATH)
  expect(doc()?.text).toBe('newer')
})

test('a read that a newer one overtook is dropped', async () => {
  beforeAnswer = [
    () => {
      agentWrites('newer')
      return reload(PATH)
    },
  ]
  await reload(PATH)
  expect(doc()?.text).toBe('newer')
})

test('a file that is gone is read once, and again when it is back', async () => {
  const moved = disk
  agentDeletes()
  await follow(PATH)
  const failed = doc()
  await follow(PATH)
  expect([failed?.error, doc() === failed]).toEqual(['ENOENT', true])
  disk = moved
  await follow(PATH)
  expect(doc()?.error).toBeUndefined()
})

test('a file that is opened again shows what is on disk now', async () => {
  agentWrites('agent')
  await open(PATH)
  expect(doc()?.text).toBe('agent')
})

test('the beginning of a file, or a file that was never read, cannot be edited', async () => {
  disk = { text: 'beginning', mtime: 2, truncated: true }
  await reload(PATH)
  disk = undefined
  await open('/w/gone')
  for (const path of [PATH, '/w/gone']) edit(path, 'mine')
  expect(Object.values(useFiles.getState().docs)).toMatchObject([{ text: 'beginning' }, { text: '', error: 'ENOENT' }])
})

test('a watch catches up when it begins, and follows its own root however that was written', async () => {
  showFile('pane', PATH)
  agentWrites('before the watch')
  const refresh = vi.fn()
  const end = watchFiles('/w/', refresh)
  await vi.waitFor(() => expect(doc()?.text).toBe('before the watch'), 10_000)
  refresh.mockClear()
  for (const root of ['/w', '/w2']) main.emit('onFsChanged', { root, paths: [root], ts: 1 })
  end()
  expect([refresh.mock.calls.length, main.listenerCount('onFsChanged')]).toEqual([1, 0])
})

test('documents that no pane shows leave the page, except the last ones and those with an edit', async () => {
  useShownFiles.setState({}, true)
  onTestFinished(dropUnseen())
  const paths = Array.from({ length: 10 }, (_, at) => `/w/${at}`)
  for (const path of paths) {
    showFile('p', path)
    await open(path)
    if (path === '/w/1') edit(path, 'mine')
  }
  const kept = () => Object.keys(useFiles.getState().docs)
  expect(kept()).toEqual(['/w/1', ...paths.slice(4)])
  showFile('p', '/w/1')
  useShownFiles.setState({}, true)
  expect(kept()).toEqual(['/w/1', ...paths.slice(6)])
})
