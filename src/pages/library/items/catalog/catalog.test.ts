import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import type { CatalogItem, CatalogReply } from '#shared/library/items'
import { formatInstalls, itemName, monogram, monogramHue, pinLabel, popularityLabel, requireBadges } from './item.ts'
import { BUILT_IN, loadCatalog, sourceNote } from './load.ts'
import { byPopularity, categoriesOf, countTypes, findItems } from './search.ts'

const item = (slug: string, more: Partial<CatalogItem> = {}): CatalogItem => ({
  id: `mcp:test/${slug}`,
  kind: 'mcp',
  slug,
  title: { ru: slug },
  install: { via: 'mcp-add-json', mcpJson: {} },
  icon: null,
  tags: [],
  popularity: {},
  inputs: [],
  pins: {},
  ...more,
})

test.each([
  [999, '999'],
  [913_876, '914 тыс.'],
  [999_500, '1000 тыс.'],
  [1_000_000, '1,0 млн'],
  [1_150_000, '1,1 млн'],
  [1_250_000, '1,3 млн'],
])('%i installs are "%s"', (count, text) => expect(formatInstalls(count)).toBe(text))

test.each([
  ['GitHub', 'GI'],
  ['CLAUDE.md Management', 'CM'],
  ['code-review', 'CR'],
  ['ёж', 'ЁЖ'],
  ['—', '·'],
])('the monogram of "%s" is %s', (name, letters) => expect(monogram(name)).toBe(letters))

test.each([
  ['', 0],
  ['a', 97],
  ['abc', 234],
])('the hue of "%s" is %i', (id, hue) => expect(monogramHue(id)).toBe(hue))

test('what a card says of an item that says little of itself', () => {
  const poor = item('x', { title: { ru: ' ', en: 'English' }, pins: { gitSha: '0123456789' }, runtime: 'remote' })
  expect([itemName(poor), popularityLabel(poor), pinLabel(poor)]).toEqual(['x', '', 'коммит 0123456'])
  const secret = { ...poor, inputs: [{ key: 'k', env: 'K', type: 'secret' }] }
  expect(requireBadges(secret).map(({ label }) => label)).toEqual(['Удалённый', 'Нужен ключ'])
})

const SKILL = { via: 'skill-copy', source: { type: 'github', url: 'u', path: 'p', sha: 's' } } as const
const ITEMS = [
  item('Notes', { category: 'docs', popularity: { stars: 9 } }),
  item('GitHub', { category: 'development', popularity: { installs: 900_000 }, compatibility: ['yelto'] }),
  item('Mail', { category: 'odd', popularity: { installs: 1 }, vendor: { name: 'Gitty' }, compatibility: [] }),
  item('Review', { kind: 'skill', category: 'docs', tags: ['Ёлка'], install: SKILL }),
]
const ALL = { type: 'all', agent: 'all', category: '', query: '' } as const

test.each([
  ['everything, the installed one first', {}, ['Review', 'GitHub', 'Mail', 'Notes']],
  ['a word with blanks around it, in a name or a publisher', { query: ' GIT ' }, ['GitHub', 'Mail']],
  ['"е" is not "ё"', { query: 'елка' }, []],
  ['a tag', { query: 'ёлка' }, ['Review']],
  ['a type', { type: 'skill' }, ['Review']],
  ['a category', { category: 'docs' }, ['Review', 'Notes']],
  ['those that name no program work with Claude Code', { agent: 'claude' }, ['Review', 'Notes']],
  ['and those that are skills with Codex too', { agent: 'codex' }, ['Review']],
  ['and not with the application', { agent: 'yelto' }, ['GitHub']],
] as const)('finds %s', (_name, filter, names) => {
  const found = findItems(byPopularity(ITEMS), { ...ALL, ...filter }, new Set(['mcp:test/Review']))
  expect(found.map(({ slug }) => slug)).toEqual(names)
})

test('categories come in the order of the catalog and only where an item has them', () => {
  expect(categoriesOf(ITEMS, ['development', 'payments', 'docs'], 'all')).toEqual(['development', 'docs'])
  expect(categoriesOf(ITEMS, ['development', 'payments', 'docs'], 'skill')).toEqual(['docs'])
})

test('the built-in catalog has the items that the tabs promise', () => {
  const counts = countTypes(BUILT_IN.catalog.items)
  expect(['all', 'skill', 'mcp', 'plugin', 'prompt'].map((type) => counts.get(type as 'all'))).toEqual([
    44,
    4,
    20,
    20,
    undefined,
  ])
  expect(sourceNote(BUILT_IN)).toBe('Каталог из сборки (офлайн-снимок) от 2026-08-06 · 44 позиции')
})

const reply = (version: string, more: Partial<CatalogReply> = {}): CatalogReply => ({
  catalog: { version, generatedAt: '2026-01-02T03:04:05Z', schema: '', categories: [] },
  source: 'network',
  fetchedAt: 1,
  copy: 1,
  parts: 2,
  ...more,
})
const catalogList = vi.fn(async () => reply('7'))
const catalogPart = vi.fn(
  async (copy: number, part: number): Promise<string | null> => JSON.stringify([ITEMS[part + (copy - 1) * 2]]),
)
const catalogStamp = vi.fn(async () => ({ version: '7', source: 'network' as const }))

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge({ catalogList, catalogPart, catalogStamp, catalogRefresh: async () => reply('8', { error: 'нет сети' }) })
})

test('the catalog is read part by part, kept while its version holds, and read anew after a failed update', async () => {
  const first = await loadCatalog()
  expect(first.catalog.items.map(({ slug }) => slug)).toEqual(['Notes', 'GitHub'])
  expect(await loadCatalog()).toBe(first)
  expect(catalogList).toHaveBeenCalledTimes(1)

  const failed = await loadCatalog(true)
  expect(sourceNote(failed)).toBe('Каталог с сервера от 2026-01-02 · 2 позиции · обновить не удалось: нет сети')
  await loadCatalog()
  expect(catalogList).toHaveBeenCalledTimes(2)
})

test('a copy that is replaced while it is read gives way to the next one', async () => {
  catalogStamp.mockResolvedValueOnce({ version: '9', source: 'network' })
  catalogPart.mockResolvedValueOnce('[]').mockResolvedValueOnce(null)
  catalogList.mockResolvedValueOnce(reply('8')).mockResolvedValueOnce(reply('9', { copy: 2 }))
  const { catalog } = await loadCatalog()
  expect([catalog.version, ...catalog.items.map(({ slug }) => slug)]).toEqual(['9', 'Mail', 'Review'])
})

test('without an answer the built-in catalog is shown', async () => {
  catalogStamp.mockResolvedValueOnce({ version: '10', source: 'network' })
  catalogList.mockRejectedValueOnce(new Error('нет ответа'))
  expect(await loadCatalog()).toBe(BUILT_IN)
})

test('a failed update in the middle of another load leaves that one its catalog', async () => {
  const known = await loadCatalog()
  catalogStamp.mockImplementationOnce(async () => {
    await loadCatalog(true)
    return { version: '7', source: 'network' }
  })
  expect(await loadCatalog()).toBe(known)
})
