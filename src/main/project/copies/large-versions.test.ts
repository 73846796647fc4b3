import { randomBytes } from 'node:crypto'
import { chmodSync, readdirSync, statSync, utimesSync } from 'node:fs'
import { statfs } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { testRepo } from '#main/base/git/testing'
import { startCopies } from './testing.ts'

vi.mock('node:fs/promises', { spy: true })

const MB = 1024 * 1024

const bytesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => statSync(join(folder, name)))
    .reduce((sum, entry) => sum + (entry.isFile() ? entry.size : 0), 0)

test('the versions of a database that agents were given turn by turn take little more on the disk than one of them, and go in time', async () => {
  const main = testRepo({ 'a.txt': '' })
  const objects = join(main.root, '.git', 'objects')
  const database = randomBytes(27 * MB)
  const versions = Array.from({ length: 5 }, (_, at) => {
    randomBytes(4096).copy(database, at * MB)
    main.write({ 'db.sqlite3': database })
    return main.git('-c', 'core.compression=0', 'hash-object', '-w', 'db.sqlite3')
  })
  const { tidy } = await startCopies(main.root)
  vi.mocked(statfs).mockResolvedValueOnce({ bavail: 200, bsize: MB } as never)
  await tidy()
  expect(readdirSync(join(objects, 'pack')), 'nothing is begun that might fill the disk').toEqual([])
  await tidy()
  expect(bytesIn(objects)).toBeLessThan(30 * MB)
  for (const version of versions) expect(main.git('cat-file', '-s', version)).toBe(String(database.length))

  const packs = join(objects, 'pack')
  const weeksAgo = new Date(Date.now() - 16 * 86_400_000)
  for (const name of readdirSync(packs)) {
    chmodSync(join(packs, name), 0o644)
    utimesSync(join(packs, name), weeksAgo, weeksAgo)
  }
  main.git('gc', '-q')
  expect(bytesIn(objects)).toBeLessThan(MB)
})
