import { readdir, realpath, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { silenceDisk } from '../../../../tests/silent-disk.ts'
import { startCopies } from './testing.ts'

vi.mock('node:fs/promises', { spy: true })

test('a project whose disk keeps silent holds a single thread of those for all file work', async () => {
  await silenceDisk('/nas')
  const app = await startCopies('/nas/shop')
  const answered = vi.fn()
  for (const _ of 'ab') void app.requests['parallel:placeToGoOn'](tmpdir()).then(answered)
  await vi.waitFor(() => expect(answered).toHaveBeenCalledTimes(2))
  const calls = [stat, realpath, readdir].flatMap((call) => vi.mocked(call).mock.calls.map(([path]) => String(path)))
  expect(calls.filter((path) => path.startsWith('/nas'))).toEqual(['/nas/shop'])
})
