import { expect, test } from 'vitest'
import { commitAt, differences } from './commits.ts'
import { type TestFolder, testRepo } from './testing.ts'
import { trackedIn } from './working-tree.ts'

const SIGNATURE = 'gpgsig -----BEGIN PGP SIGNATURE-----\n \n parent 0\n -----END PGP SIGNATURE-----\n'

/** Makes the last commit anew with another text. */
function rewrite(repo: TestFolder, change: (text: string) => string) {
  repo.write({ '.git/text': change(`${repo.git('cat-file', 'commit', 'HEAD')}\n`) })
  repo.git('reset', '-q', '--soft', repo.git('hash-object', '-t', 'commit', '-w', '.git/text'))
}

test.each<[string, (repo: TestFolder) => void]>([
  ['has just been made', () => {}],
  ['is packed', (repo) => repo.git('gc', '-q')],
  ['has a subject of two lines', (repo) => rewrite(repo, (text) => text.replace('\n\n', '\n\nодна\nдругая\n\n'))],
  ['is signed', (repo) => rewrite(repo, (text) => text.replace('\n\n', `\n${SIGNATURE}\n`))],
  ['has no message', (repo) => rewrite(repo, (text) => text.slice(0, text.indexOf('\n\n') + 2))],
  ['names an encoding', (repo) => rewrite(repo, (text) => text.replace('\n\n', '\nencoding KOI8-R\n\n'))],
  ['is replaced by another one', (repo) => repo.git('replace', 'HEAD', 'HEAD^')],
  ['has lost its parents', (repo) => repo.write({ '.git/shallow': `${repo.head()}\n` })],
])('a commit says what git says of it: one that %s', async (_what, change) => {
  const repo = testRepo({ 'a.txt': 'one\n' })
  repo.commit({ 'a.txt': 'two\n' })
  change(repo)
  const [tree, parents = '', subject = ''] = repo.git('log', '-1', '--format=%T%n%P%n%s').split('\n')
  expect(await commitAt(repo.root)).toEqual({ tree, parents: parents.split(' ').filter(Boolean), subject })
})

test('what differs from a branch is looked at anew when that has moved', async () => {
  const repo = testRepo({ 'a.txt': 'one\n' })
  const first = repo.head()
  const names = async () => [...(await differences(repo.root, first, 'HEAD')).keys()]
  expect(await names()).toEqual([])
  repo.commit({ 'b.txt': '' })
  expect(await names()).toEqual(['b.txt'])
})

test('tracked files are found from a folder of the project, with and without a submodule in it', async () => {
  const repo = testRepo({ 'web/.mcp.json': '', 'web/skills/a/b.md': '', 'web/skills.md': '', 'skills/c.md': '' })
  const found = () => trackedIn(repo.path('web'), ['.mcp.json', 'skills'])
  expect(await found()).toEqual(['.mcp.json', 'skills/a/b.md'])
  repo.git('update-index', '--add', '--cacheinfo', `160000,${repo.head()},module`)
  expect(await found()).toEqual(['.mcp.json', 'skills/a/b.md'])
})
