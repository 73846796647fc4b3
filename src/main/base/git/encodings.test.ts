import { expect, test } from 'vitest'
import { committedDiff } from './committed.ts'
import { gitDiff } from './diff.ts'
import { lostLetters } from './encodings.ts'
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

test('letters were lost only where a text had them: not in data that tells of such, however long, or in a picture', async () => {
  const long = 'a;b\n'.repeat(5_000_000)
  const picture = Buffer.from([0x89, 0x50, 0xff, 0xd8])
  const repo = testRepo({ 'cart.php': PRICE, 'data.csv': long, 'logo.png': picture, 'decoder.js': '' })
  const from = repo.head()
  repo.commit({
    'cart.php': SPOILED,
    'data.csv': `${long}\uFFFD`,
    'logo.png': Buffer.concat([picture, Buffer.from('\uFFFD')]),
    'decoder.js': "const LOST = '\uFFFD'",
  })
  expect(await lostLetters(repo.root, from, repo.head())).toEqual(['cart.php'])
})

test('letters are lost as well where git itself turns Windows-1251 into UTF-8', async () => {
  const repo = testRepo({ '.gitattributes': '*.pas working-tree-encoding=windows-1251\n', 'notes.md': '' })
  repo.commit({ 'cart.pas': PRICE, 'fine.pas': PRICE })
  const from = repo.head()
  repo.commit({ 'cart.pas': SPOILED, 'fine.pas': Buffer.concat([PRICE, PRICE]), 'notes.md': 'Было «пїЅпїЅ»' })
  expect(await lostLetters(repo.root, from, repo.head())).toEqual(['cart.pas'])
})
