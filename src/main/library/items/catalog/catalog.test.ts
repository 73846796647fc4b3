import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { BUNDLED_CATALOG } from '#shared/library/built-in-catalog'
import type { CatalogItem, LibraryCatalog } from '#shared/library/items'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { startService, testCatalog, testItem } from '../testing.ts'
import { createCatalog } from './catalog.ts'
import type { CatalogCopy } from './catalog-copy.ts'
import { normalizeCatalog } from './document.ts'
import { readCatalog } from './reader.ts'

const HOUR = 60 * 60 * 1000

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'catalog-'))
})
afterEach(() => {
  vi.useRealTimers()
  removeFolder(folder)
})

const item = (id: string, more: Partial<CatalogItem> = {}) =>
  testItem({ id, install: { via: 'mcp-add-json', mcpJson: { command: id } }, ...more })

type Answer = (request: IncomingMessage, response: ServerResponse) => void

/** The endpoint answers as `answer` says at that moment, and notes what it was asked. */
async function openCatalog(first: Answer = () => {}, community: Answer = (_asked, response) => response.end('нет')) {
  const endpoint = { answer: first, community }
  const asked: string[] = []
  const url = await startService((request, response) => {
    if (request.url === '/community') return endpoint.community(request, response)
    asked.push(`${request.method} ${request.headers['if-none-match'] ?? '-'}`)
    endpoint.answer(request, response)
  })
  const addresses = { catalog: `${url}/catalog`, community: `${url}/community` }
  const open = (at = addresses) => createCatalog({ folder, addresses: at, read: readCatalog })
  return { ...open(), endpoint, asked, open }
}

const sends =
  (body: string, etag = '"a"'): Answer =>
  (_asked, response) =>
    response.setHeader('etag', etag).end(body)
const refuses =
  (status: number): Answer =>
  (_asked, response) => {
    response.statusCode = status
    response.end()
  }
const document = (items: CatalogItem[] = [item('a'), item('b')], version?: string) =>
  JSON.stringify(testCatalog(items, version), null, 1)

async function idsOf(copy: CatalogCopy): Promise<string[]> {
  const ids: string[] = []
  for await (const items of copy.parts()) ids.push(...items.map(({ id }) => id))
  return ids
}
const brief = async (copy: CatalogCopy) => [copy.source, (await idsOf(copy)).join(), copy.error]

function writeCache(text: string, meta: object) {
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'catalog.json'), text)
  writeFileSync(join(folder, 'meta.json'), JSON.stringify(meta))
}

test('fetched once, then from the cache; a failed refresh gives the old copy and the reason', async () => {
  const { get, endpoint, asked, open } = await openCatalog(sends(document()))
  expect(await brief(await get())).toEqual(['network', 'a,b', undefined])
  expect(readFileSync(join(folder, 'catalog.json'), 'utf8')).toBe(document())
  expect(readdirSync(folder).sort()).toEqual(['catalog.json', 'meta.json'])

  const restarted = open()
  expect(await restarted.stamp()).toEqual({ version: '7', source: 'disk' })
  expect(await brief(await restarted.get())).toEqual(['disk', 'a,b', undefined])
  expect(asked).toEqual(['GET -'])
  endpoint.answer = refuses(503)
  expect(await brief(await restarted.get(true))).toEqual(['disk', 'a,b', 'сервер каталога ответил 503'])
  expect(await brief(await restarted.get())).toEqual(['disk', 'a,b', undefined])
  endpoint.answer = refuses(304)
  expect(await brief(await restarted.get(true))).toEqual(['disk', 'a,b', undefined])
  expect(asked).toEqual(['GET -', 'GET "a"', 'GET "a"'])
})

test.each<[string, Answer, string]>([
  ['no JSON', sends('<html>'), 'сервер вернул не JSON'],
  ['another document', sends('{"items":[]}'), 'формат каталога не распознан'],
  ['no item of a known kind', sends(document([item('a', { kind: 'x' as 'mcp' })])), 'формат каталога не распознан'],
  ['an error', refuses(500), 'сервер каталога ответил 500'],
])('%s from the endpoint: the built-in catalog, and an untouched cache', async (_name, answer, error) => {
  const { get } = await openCatalog(answer)
  const copy = await get()
  expect(copy.reply()).toMatchObject({ source: 'bundled', fetchedAt: 0, parts: 0, error })
  expect(await idsOf(copy)).toHaveLength(44)
  expect(readdirSync(folder)).toEqual([])
})

test('an endpoint that has just failed is asked again only when the user wants it', async () => {
  const { get, endpoint, asked } = await openCatalog(refuses(500))
  for (const copy of [await get(), await get()]) expect(copy.error).toBe('сервер каталога ответил 500')
  expect(asked).toEqual(['GET -'])
  endpoint.answer = sends(document())
  expect(await brief(await get(true))).toEqual(['network', 'a,b', undefined])
})

test('an item with a senseless recipe spoils no other one', async () => {
  const odd = item('odd', { install: { via: 'plugin', pluginId: 5 } as never })
  const { get } = await openCatalog(sends(document([odd, item('a')])))
  expect(await brief(await get())).toEqual(['network', 'odd,a', undefined])
})

test('a catalog that is too large to read is no failure of the request', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => void vi.restoreAllMocks())
  writeCache(document(), { fetchedAt: Date.now() })
  const read = async () => Promise.reject(new Error('ERR_WORKER_OUT_OF_MEMORY'))
  const { get } = createCatalog({ folder, addresses: { catalog: 'http://127.0.0.1', community: '' }, read })
  expect((await get()).reply()).toMatchObject({ source: 'bundled', error: 'не удалось обновить каталог' })
})

test('without a network the user reads why', async () => {
  const { open } = await openCatalog()
  expect((await open({ catalog: 'http://127.0.0.1:2', community: '' }).get()).error).toBe('соединение отклонено')
})

test('without an address nothing is asked, and the answer says so', async () => {
  const { asked, open } = await openCatalog()
  const copy = await open({ catalog: '', community: '' }).get()
  expect([copy.source, copy.error, asked]).toEqual(['bundled', 'адрес каталога не задан', []])
})

test('unchanged, but the document has gone: the next question asks for all of it', async () => {
  const { get, prefetch, endpoint, asked } = await openCatalog(refuses(304))
  writeCache(document(), { etag: '"a"', fetchedAt: 5, version: '7' })
  await prefetch()
  rmSync(join(folder, 'catalog.json'))
  expect(await brief(await get())).toMatchObject(['bundled', expect.any(String), undefined])
  endpoint.answer = sends(document())
  expect(await brief(await get())).toEqual(['network', 'a,b', undefined])
  expect(asked).toEqual(['HEAD "a"', 'GET "a"', 'GET -'])
})

test.each([
  ['fresh', -HOUR, []],
  ['six hours old', -6 * HOUR, ['GET -']],
  ['from the future, because a clock was wrong', HOUR, ['GET -']],
])('a cache that is %s', async (_name, age, questions) => {
  const { get, asked } = await openCatalog(sends(document()))
  writeCache(document(), { fetchedAt: Date.now() + age })
  await get()
  expect(asked).toEqual(questions)
})

test('many callers cause one question', async () => {
  const { get, asked } = await openCatalog(sends(document()))
  const copies = await Promise.all([get(), get(true), get()])
  expect([new Set(copies).size, asked]).toEqual([1, ['GET -']])
})

test('an unused copy leaves the memory; the stamp and the cache stay', async () => {
  const { get, stamp, partText } = await openCatalog(sends(document()))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { id } = await get()
  expect(JSON.parse(partText(id, 0) ?? '')).toHaveLength(2)
  vi.advanceTimersByTime(5 * 60 * 1000)
  expect(partText(id, 0)).toBeUndefined()
  expect(await stamp()).toEqual({ version: '7', source: 'disk' })
  expect((await get()).source).toBe('disk')
})

test("the community's entries are renewed, also when the document is unchanged", async () => {
  const main = [item('a', { provenance: { url: 'x' } }), item('community:old')]
  const communityHas =
    (...ids: string[]): Answer =>
    (_asked, response) =>
      response.end(document(ids.map((id) => item(id))))
  const { get, endpoint } = await openCatalog(sends(document(main)), communityHas('community:new', 'mcp:not-theirs'))
  expect(await brief(await get())).toEqual(['network', 'a,community:new', undefined])
  endpoint.answer = refuses(304)
  expect((await get(true)).source).toBe('network')
  endpoint.community = communityHas('community:newer')
  expect(await brief(await get(true))).toEqual(['network', 'a,community:newer', undefined])
  expect(JSON.parse(readFileSync(join(folder, 'meta.json'), 'utf8')).etag).toBe('"a"')
  endpoint.community = refuses(500)
  expect(await brief(await get(true))).toEqual(['network', 'a,community:newer', undefined])
})

test('the prefetch downloads only a document that has changed, and keeps none in memory', async () => {
  const { prefetch, endpoint, asked, open } = await openCatalog(refuses(304))
  writeCache(document(), { etag: '"a"', fetchedAt: 5, version: '7' })
  expect(await prefetch()).toBeUndefined()
  expect(JSON.parse(readFileSync(join(folder, 'meta.json'), 'utf8'))).toMatchObject({ version: '7', etag: '"a"' })
  writeCache(document(), { etag: '"a"', fetchedAt: 5, version: '7' })
  endpoint.answer = sends(document([item('c')], '8'), '"b"')
  const later = open()
  const newer = await later.prefetch()
  expect([newer?.version, await later.stamp()]).toEqual(['8', { version: '8', source: 'disk' }])
  expect(asked).toEqual(['HEAD "a"', 'HEAD "a"', 'GET "a"'])
})

test('what is wrong with an item is put right or leaves it out', () => {
  const odd = { ...item('a'), icon: 'https://x.test/a.png', tags: 'x', popularity: [], pins: null, extra: 1 }
  const raw = { schema: 'yelto-library-catalog/2', items: [odd, null, { ...odd, title: 'x' }], categories: [1, 'ai'] }
  expect(normalizeCatalog(raw)).toEqual({
    version: '0',
    generatedAt: '',
    schema: 'yelto-library-catalog/2',
    categories: ['ai'],
    items: [{ ...item('a'), extra: 1 }],
  })
})

test.each([{ summary: { ru: 5 } }, { inputs: [null] }, { pins: { gitSha: 5 } }, { license: {} }, { compatibility: 5 }])(
  'an item that no page could show is left out: %j',
  (odd) => {
    const sound = { ...item('a'), vendor: [], summary: [], license: null, compatibility: null }
    const { items } = normalizeCatalog({ ...testCatalog([]), items: [{ ...item('odd'), ...odd }, sound] })!
    expect(items.map(({ id }) => id)).toEqual(['a'])
  },
)

test('the built-in catalog is a sound one', () => {
  const { items }: LibraryCatalog = BUNDLED_CATALOG
  expect(normalizeCatalog(BUNDLED_CATALOG)).toEqual(BUNDLED_CATALOG)
  expect(new Set(items.map(({ id }) => id)).size).toBe(44)
  const count = (method: string) => items.filter(({ install }) => install.via === method).length
  expect(['plugin', 'mcp-add-json', 'skill-copy'].map(count)).toEqual([20, 20, 4])
  // An image without its digest, or a package without its version, would be whatever somebody publishes next.
  const loose = items.filter(({ install, availability }) => {
    if (install.via !== 'mcp-add-json' || availability) return false
    const { url, args = [] } = install.mcpJson
    return !url && !args.some((arg) => /@sha256:[0-9a-f]{64}$|[@=]\d+\.\d+\.\d+$/.test(arg))
  })
  expect(loose).toEqual([])
})
