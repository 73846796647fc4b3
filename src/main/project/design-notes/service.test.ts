import { randomUUID } from 'node:crypto'
import { readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import type { PickRecord } from '#shared/browser'
import { DesignReviewService } from './service.ts'

const PNG = Buffer.from('89504e470d0a1a0a00', 'hex')
const URL = 'http://localhost:3000/'
const shoot = async () => PNG

const picturesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.png'))

function start(source: string) {
  const repo = testRepo({ 'web/src/app.tsx': 'export const App = 1\n', 'a.txt': '' })
  const store = folderAt(join(repo.home, 'notes'))
  const hint = source.replace('COPY', `${repo.root}-worktrees/p-0123456789ab`)
  const pick = {
    url: URL,
    selector: 'button',
    role: 'button',
    name: 'Да',
    component: 'App',
    source: hint,
  } as PickRecord
  const notes = new DesignReviewService(store.root)
  const id = randomUUID()
  const capture = (text = ' ниже ', screenshot: (url: string) => Promise<Uint8Array> = shoot) =>
    notes.capture(join(repo.root, 'web'), id, text, pick, screenshot)
  return { repo, root: repo.root, store, notes, id, capture }
}

test.each([
  ['src/app.tsx:12:3', 'web/src/app.tsx', 12],
  ['webpack:///./src/app.tsx?a1', 'web/src/app.tsx', 1],
  ['http://localhost:5173/src/app.tsx?t=17:4:1', 'web/src/app.tsx', 4],
  ['/web/src/app.tsx:5', 'web/src/app.tsx', 5],
  ['COPY/web/src/app.tsx:7', 'web/src/app.tsx', 7],
  ['../../../../etc/passwd:1', undefined, 0],
  ['/etc/passwd', undefined, 0],
  ['.git/config', undefined, 0],
])('the page names the source %s: %s', async (hint, path, line) => {
  const { capture } = start(hint)
  const { source } = await capture()
  expect(source && [source.path, source.line]).toEqual(path && [path, line])
})

test('a note is stored once, ages with its component and with the repository, and goes with its pictures', async () => {
  const { repo, root, store, notes, id, capture } = start('src/app.tsx:1')
  const note = await capture()
  expect(await capture()).toEqual(note)
  await expect(capture('иначе')).rejects.toThrow('ID замечания уже занят')
  expect(await notes.image(root, id, false)).toBe(`data:image/png;base64,${PNG.toString('base64')}`)
  await expect(notes.image(root, id, true)).rejects.toThrow('Снимок не найден')
  const isStale = async () => (await notes.list(root))[0]?.stale
  repo.write({ 'a.txt': 'другая работа' })
  expect(await isStale()).toBe(false)
  repo.write({ 'web/src/app.tsx': 'export const App = 2\n' })
  expect(await isStale()).toBe(true)
  await expect(notes.feedback(root, [id], false)).rejects.toThrow('Есть устаревшие замечания')
  const lines = (await notes.feedback(root, [id], true)).split('\n\n')
  expect(JSON.parse(lines[1]!)).toMatchObject({ id, text: 'ниже', url: URL, stale: true })

  for (let time = 0; time < 2; time++) await notes.compare(root, id, shoot)
  expect(picturesIn(store.root)).toHaveLength(2)
  await notes.resolve(root, id, true)
  await expect(notes.feedback(root, [id], true)).rejects.toThrow('Есть закрытые или отсутствующие замечания')
  expect([await notes.remove(root, [id]), await notes.list(root), picturesIn(store.root)]).toEqual([1, [], []])
})

test('nothing is stored of a project that changes under the picture, or of a picture that is none', async () => {
  const { repo, root, notes, capture } = start('')
  const during = async () => {
    repo.commit({ 'a.txt': 'новое' })
    return PNG
  }
  await expect(capture('ниже', during)).rejects.toThrow('Проект изменился во время снимка. Повторите capture.')
  await expect(capture('ниже', async () => Buffer.from('<html>'))).rejects.toThrow('Некорректный PNG')
  await expect(capture('  ')).rejects.toThrow('Введите замечание до 8000 символов')
  expect(await notes.list(root)).toEqual([])
})

test('only the owner can read the pictures, and a damaged journal is left as it is', async () => {
  const { root, store, notes, capture } = start('')
  await capture()
  expect(statSync(store.path(picturesIn(store.root)[0]!)).mode & 0o777).toBe(0o600)
  const journal = readdirSync(store.root).find((name) => name.endsWith('.json'))!
  writeFileSync(store.path(journal), '{"notes": [')
  await expect(capture()).rejects.toThrow('Повреждён журнал визуальных замечаний')
  await expect(notes.list(root)).rejects.toThrow('Повреждён журнал')
  expect(store.read(journal)).toBe('{"notes": [')
})
