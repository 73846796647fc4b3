import { readdir, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { silenceDisk } from '../../../../tests/silent-disk.ts'
import { openProject, startCopies } from './testing.ts'

vi.mock('node:fs/promises', { spy: true })

const askedIn = (folder: string) =>
  [stat, realpath, readdir]
    .flatMap((call) => vi.mocked(call).mock.calls.map(([path]) => String(path)))
    .filter((path) => path.startsWith(folder))

test('a project whose disk keeps silent holds a single thread of those for all file work', async () => {
  await silenceDisk('/nas')
  const app = await startCopies('/nas/shop')
  const answered = vi.fn()
  for (const _ of 'ab') void app.requests['parallel:placeToGoOn'](tmpdir()).then(answered)
  await vi.waitFor(() => expect(answered).toHaveBeenCalledTimes(2))
  expect(askedIn('/nas')).toEqual(['/nas/shop'])
})

test('nor do the copies of its panes hold more, whenever those of closed panes are looked for', async () => {
  const { main, app } = await openProject()
  await app.launch('pane-a')
  await silenceDisk(main.root)
  for (const call of [stat, realpath, readdir]) vi.mocked(call).mockClear()
  const cleaned = [app.closeAll(), app.closeAll()]
  await vi.waitFor(() => expect(askedIn(main.root)).not.toEqual([]))
  await vi.advanceTimersByTimeAsync(15_000)
  await Promise.all(cleaned)
  expect(askedIn(main.root)).toEqual([main.root])
})
