import { expect, test } from 'vitest'
import { committedDiff } from './committed.ts'
import { gitDiff } from './diff.ts'
import { testRepo } from './testing.ts'

/** «Цена», in the encoding of Russian Windows. */
const PRICE = Buffer.from([0xd6, 0xe5, 0xed, 0xe0, 10])
const SPOILED = PRICE.toString()

const changesIn = (diff: string) => diff.split('\n').filter((line) => /^[+-](?![+-])/.test(line))

test('a diff of Windows-1251 can be read, and shows where letters were lost', async () => {
  const repo = testRepo({ 'cart.php': PRICE })
  repo.write({ 'cart.php': `${SPOILED}Ещё\n`, 'new.php': PRICE })
  const diffOf = async (path: string) => changesIn((await gitDiff(repo.root, path, { staged: false })).diff)
  expect(await diffOf('new.php')).toEqual(['+Цена'])
  const changes = ['-Цена', '+\uFFFD\uFFFD\uFFFD\uFFFD', '+Ещё']
  expect(await diffOf('cart.php')).toEqual(changes)
  repo.commit({})
  expect(changesIn((await committedDiff(repo.root, { to: repo.head() }, ['cart.php'])).diff)).toEqual(changes)
})
