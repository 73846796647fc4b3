import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { type FileHandle, open, readFile } from 'node:fs/promises'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { instancePath } from '#main/base/platform'
import { trustFolder } from '#main/base/trust'
import { wikiLinks } from '#shared/project/notes'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createProjectNotes } from './index.ts'

vi.mock('node:fs/promises', { spy: true })

const alone = { join: async () => {} }
const { requests } = createProjectNotes(alone)
let root: string

const path = (file = '') => join(root, '.yeltomemory', file)
const files = () =>
  Object.fromEntries(
    readdirSync(path())
      .filter((file) => file !== '.gitignore')
      .map((file) => [file, readFileSync(path(file), 'utf8')]),
  )
/** Writes notes, of which each is newer than the one before. */
function write(notes: Record<string, string>) {
  mkdirSync(path(), { recursive: true })
  for (const [at, [file, text]] of Object.entries(notes).entries()) {
    writeFileSync(path(file), text)
    utimesSync(path(file), 1000 + at * 10, 1000 + at * 10)
  }
}

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'memory-'))
})
afterEach(() => {
  vi.restoreAllMocks()
  removeFolder(root)
})

test.each([
  ['[[a]] [[ a ]] [[b|c]]', ['a', 'b|c']],
  ['[[a\n]] [[b] [[c]] [[ ]]', ['c']],
  ['['.repeat(1_000_000), []],
])('links, case %#', (text, links) => expect(wikiLinks(text)).toEqual(links))

test('the folder is made with a guide, whose edit stays', async () => {
  expect(await requests['memory:list'](root)).toEqual({ exists: false, notes: [] })
  expect((await requests['memory:init'](root)).notes).toMatchObject([{ name: 'Память', links: ['имя-другой-заметки'] }])
  await requests['memory:write'](root, 'Память.md', 'своё')
  await requests['memory:init'](root)
  expect(files()).toEqual({ 'Память.md': 'своё' })
})

test('no note brings back the folder of a project that was moved away', async () => {
  const moved = join(root, 'shop')
  for (const save of [() => requests['memory:init'](moved), () => requests['memory:write'](moved, 'План', 'x')]) {
    await expect(save()).rejects.toThrow('не существует')
  }
  expect(existsSync(moved)).toBe(false)
})

test('whatever is listed can be read, written and deleted; a failed deletion says so', async () => {
  write({ 'old.md': '', 'LOUD.MD': 'text', 'other.txt': '' })
  mkdirSync(path('folder.md'))
  symlinkSync('/dev/null', path('device.md'))
  expect((await requests['memory:list'](root)).notes.map(({ name }) => name)).toEqual(['LOUD', 'old'])
  await requests['memory:write'](root, 'LOUD', `${await requests['memory:read'](root, 'LOUD')}!`)
  expect(readFileSync(path('LOUD.MD'), 'utf8')).toBe('text!')
  for (const name of ['LOUD', 'missing']) await requests['memory:delete'](root, name)
  expect(existsSync(path('LOUD.MD'))).toBe(false)
  await expect(requests['memory:delete'](root, 'folder')).rejects.toThrow()
})

test('a note that is a link leads to another note, and to no other file of the user', async () => {
  write({ 'a.md': 'note' })
  writeFileSync(join(root, 'secret'), 'key')
  symlinkSync('a.md', path('b.md'))
  symlinkSync('../secret', path('c.md'))
  symlinkSync('../startup.sh', path('d.md'))
  expect((await requests['memory:list'](root)).notes.map(({ name }) => name)).toEqual(['a', 'b'])
  expect(await requests['memory:read'](root, 'c')).toBe('')
  await requests['memory:write'](root, 'b', 'new')
  for (const name of ['c', 'd']) await expect(requests['memory:write'](root, name, 'x')).rejects.toThrow('ссылка')
  expect([readFileSync(path('a.md'), 'utf8'), readFileSync(join(root, 'secret'), 'utf8')]).toEqual(['new', 'key'])
  expect(existsSync(join(root, 'startup.sh'))).toBe(false)
})

test('a link leads to notes elsewhere only when the user trusts the project', async () => {
  const elsewhere = mkdtempSync(join(tmpdir(), 'notes-'))
  onTestFinished(() => removeFolder(elsewhere))
  vi.stubEnv('YELTO_DATA_DIR', join(elsewhere, 'data'))
  onTestFinished(() => void vi.unstubAllEnvs())
  writeFileSync(join(elsewhere, 'CLAUDE.md'), 'моё')
  symlinkSync(elsewhere, path(''))
  for (const change of ['write', 'delete'] as const) {
    await expect(requests[`memory:${change}`](root, 'CLAUDE', 'чужое')).rejects.toThrow('выходит за пределы папки')
  }
  expect(readFileSync(join(elsewhere, 'CLAUDE.md'), 'utf8')).toBe('моё')
  await trustFolder(root)
  await requests['memory:write'](root, 'CLAUDE', 'новое')
  expect(readFileSync(join(elsewhere, 'CLAUDE.md'), 'utf8')).toBe('новое')
})

test.each(['План.', 'План.md', 'План ', 'Что дальше?', 'API: вход'])(
  'the listed note %j is not taken for its neighbour',
  async (name) => {
    write({ 'План.md': 'сосед', [`${name}.md`]: 'своё' })
    await requests['memory:write'](root, name, `${await requests['memory:read'](root, name)}!`)
    expect(files()).toEqual({ 'План.md': 'сосед', [`${name}.md`]: 'своё!' })
    await requests['memory:delete'](root, name)
    expect(files()).toEqual({ 'План.md': 'сосед' })
  },
)

test('a first note that finds the disk full leaves nothing that the next one would offer to git', async () => {
  const handle = await open(root)
  await handle.close()
  vi.spyOn(Object.getPrototypeOf(handle), 'writeFile').mockRejectedValueOnce(new Error('ENOSPC'))
  await expect(requests['memory:write'](root, 'a', 'text')).rejects.toThrow('ENOSPC')
  await requests['memory:write'](root, 'a', 'text')
  expect(readFileSync(path('.gitignore'), 'utf8')).toMatch(/^\*$/m)
})

test('a note with as long a name as the disk takes can be edited', async () => {
  const name = 'я'.repeat(126)
  write({ [`${name}.md`]: '' })
  await requests['memory:write'](root, name, 'text')
  expect(files()).toEqual({ [`${name}.md`]: 'text' })
})

test('a write that finds the disk full, or is cut off, leaves the note as it was', async () => {
  write({ 'a.md': 'old text' })
  const handle = await open(path('a.md'))
  await handle.close()
  vi.spyOn(Object.getPrototypeOf(handle), 'writeFile').mockImplementationOnce(async function (this: FileHandle) {
    await this.write('half')
    expect(readFileSync(path('a.md'), 'utf8')).toBe('old text')
    throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  })
  await expect(requests['memory:write'](root, 'a', 'a text that needs more room')).rejects.toThrow('на диске нет места')
  expect(files()).toEqual({ 'a.md': 'old text' })
})

test.each(['', '..', '../x', 'a:b', 'a\0', 'CON.md', 'lpt1', 'x'.repeat(201)])('%j is no name', async (name) => {
  await expect(requests['memory:write'](root, name, '')).rejects.toThrow('Недопустимое имя заметки')
  expect(existsSync(path())).toBe(false)
})

test.each(['План', 'план.md', 'План.', ' ПЛАН . .MD'])('creating %j opens the note that is there', async (name) => {
  write({ 'План.md': 'важное' })
  expect(await requests['memory:create'](root, name, '# новое')).toBe('План')
  expect(files()).toEqual({ 'План.md': 'важное' })
})

test('an edit that nobody can be asked about replaces nothing unseen', async () => {
  const long = 'я'.repeat(120)
  write({ 'a.md': 'base', 'b.md': 'theirs', [`${long}.md`]: 'theirs' })
  await requests['memory:rescue'](root, 'a', 'ours', 'base')
  for (const text of ['one', 'two', 'two']) await requests['memory:rescue'](root, 'b', text, 'base')
  await requests['memory:rescue'](root, long, 'ours', 'base')
  expect(files()).toEqual({
    'a.md': 'ours',
    'b.md': 'theirs',
    'b (моя правка).md': 'one',
    'b (моя правка 2).md': 'two',
    [`${long}.md`]: 'theirs',
    [`${long.slice(0, 90)} (моя правка).md`]: 'ours',
  })
})

test('a note that is not in UTF-8 is listed, and neither opened nor replaced by an edit', async () => {
  write({})
  const bytes = Buffer.from([0xcf, 0xeb, 0xe0, 0xed])
  writeFileSync(path('План.md'), bytes)
  expect((await requests['memory:list'](root)).notes).toMatchObject([{ name: 'План' }])
  await expect(requests['memory:read'](root, 'План')).rejects.toThrow('не в UTF-8')
  await requests['memory:rescue'](root, 'План', 'ours', bytes.toString())
  expect(readFileSync(path('План.md'))).toEqual(bytes)
  expect(files()).toMatchObject({ 'План (моя правка).md': 'ours' })
})

test('a note that cannot be read now is none that is missing', async () => {
  write({ 'a.md': 'theirs' })
  const held = Object.assign(new Error('EIO'), { code: 'EIO', syscall: 'read' })
  vi.mocked(readFile).mockRejectedValueOnce(held)
  await expect(requests['memory:read'](root, 'a')).rejects.toThrow('EIO')
  vi.mocked(readFile).mockRejectedValueOnce(held)
  await requests['memory:rescue'](root, 'a', 'ours', '')
  expect(files()).toEqual({ 'a.md': 'theirs', 'a (моя правка).md': 'ours' })
  vi.mocked(readFile).mockRejectedValueOnce(Object.assign(new Error('held'), { code: 'EBUSY', syscall: 'open' }))
  expect(await requests['memory:read'](root, 'a')).toBe('theirs')
})

test('a quit waits for the edit that a closing window handed over', async () => {
  const memory = createProjectNotes(alone)
  void memory.requests['memory:rescue'](root, 'a', 'last words', '')
  for (const { run } of memory.quit.finals) await run()
  expect(files()).toEqual({ 'a.md': 'last words' })
})

test('what windows hand over at the end is written, and last, though the notes of many copies are still being joined', async () => {
  const { requests, quit } = createProjectNotes({ join: () => new Promise(() => {}) })
  void requests['memory:write'](root, 'a', 'words')
  for (const { run } of quit.first) run()
  void requests['memory:rescue'](root, 'a', 'words and more', 'words')
  void requests['memory:rescue'](root, 'b', 'last words', '')
  for (const { run } of quit.finals) await run()
  expect(files()).toEqual({ 'a.md': 'words and more', 'b.md': 'last words' })
})

test('the notes of a project wait for no other, whose disk may be away', async () => {
  const away = join(root, 'away')
  const joins = (project: string) => (project === away ? new Promise<void>(() => {}) : Promise.resolve())
  const { requests } = createProjectNotes({ join: joins })
  void requests['memory:list'](away)
  write({ 'a.md': 'text' })
  expect(await requests['memory:read'](root, 'a')).toBe('text')
})

describe('the server', () => {
  let end: () => void
  beforeEach(async () => {
    vi.stubEnv('YELTO_DATA_DIR', join(root, 'data'))
    const memory = createProjectNotes(alone)
    await memory.start[0]!.run()
    end = memory.quit.finals[0]!.run
  })
  afterEach(() => {
    end()
    expect(existsSync(instancePath('mcp.json'))).toBe(false)
    vi.unstubAllEnvs()
  })

  function call(
    route: string,
    body?: object,
    headers: object = {},
  ): Promise<[status: number | undefined, value: unknown]> {
    const { url, token } = JSON.parse(readFileSync(instancePath('mcp.json'), 'utf8'))
    const options = { method: body ? 'POST' : 'GET', agent: false, headers: { 'x-yelto-token': token, ...headers } }
    return new Promise((resolve, reject) => {
      request(url + route, options, async (answer) => {
        resolve([answer.statusCode, JSON.parse(Buffer.concat(await answer.toArray()).toString())])
      })
        .on('error', reject)
        .end(body && JSON.stringify({ root, ...body }))
    })
  }

  test('writes, reads, searches and follows links back', async () => {
    write({ 'Вход.md': 'см. [[вход]]', 'a.md': `${'x'.repeat(50)}\n\n[[ВХОД]]`, 'Входящие.md': 'пусто' })
    expect(await call('/memory/search', { query: ' вход ' })).toMatchObject([
      200,
      [{ name: 'Входящие', snippet: 'пусто' }, { name: 'a', snippet: `${'x'.repeat(36)} [[ВХОД]]` }, { name: 'Вход' }],
    ])
    expect(await call('/memory/backlinks', { name: 'Вход.md' })).toEqual([
      200,
      { name: 'Вход', backlinks: [{ name: 'a', updatedAt: 1_010_000 }] },
    ])
    expect(await call('/memory/write', { name: 'ёж (1).', content: 'да' })).toEqual([200, { name: 'ёж (1)', bytes: 4 }])
    expect(await call('/memory/read', { name: 'ёж (1)' })).toEqual([200, { name: 'ёж (1)', content: 'да' }])
    expect(await call('/tools')).toMatchObject([200, { app: 'yeltocode-memory', tools: { length: 5 } }])
  })

  test('writes at once leave one of the texts, whole', async () => {
    const texts = [...'abcdefgh'].map((letter, at) => letter.repeat((8 - at) * 200_000))
    await Promise.all(texts.map((content) => call('/memory/write', { name: 'a', content })))
    expect(texts.includes(files()['a.md']!)).toBe(true)
  })

  test.each([
    [{ name: 'a' }, {}, 500, 'content должен быть строкой'],
    [{ name: 'a,b', content: '' }, {}, 500, 'Недопустимое имя заметки'],
    [{ name: 'a', content: '', root: ' ' }, {}, 500, 'Нужен непустой root (путь к папке проекта)'],
    [{ name: 'a', content: '' }, { 'x-yelto-token': '' }, 401, 'неверный токен'],
    [{ name: 'a', content: '' }, { host: 'evil.example' }, 403, 'недопустимый Host'],
    [undefined, {}, 404, 'не найдено: GET /memory/write'],
  ])('refuses to write %j with %j', async (body, headers, status, error) => {
    write({ 'a.md': 'kept' })
    expect(await call('/memory/write', body, headers)).toEqual([status, { error }])
    expect(files()).toEqual({ 'a.md': 'kept' })
  })
})
