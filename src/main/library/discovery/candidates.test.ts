import { expect, test } from 'vitest'
import type { CatalogItem } from '#shared/library/items'
import { createFinder, searchTerms } from './candidates.ts'
import { catalogServer, catalogSkill } from './testing.ts'

const find = (query: string, items: CatalogItem[]) => {
  const finder = createFinder(query)
  for (const item of items) finder.look([item])
  return finder.candidates()
}
const ids = (query: string, items: CatalogItem[]) => find(query, items).map(({ item }) => item.id)

test.each([
  ['  git  ', ['git']],
  ['тест базы', ['тест', 'базы', 'database', 'sql', 'postgres', 'test', 'testing']],
  ['Проверить интерфейс в браузере', 'проверить интерфейс браузере browser playwright web design frontend'.split(' ')],
  ['я и MCP_x-1', ['mcp_x-1']],
])('"%s" is searched for by its words and their English names', (query, terms) => {
  expect(searchTerms(query)).toEqual(terms)
})

test.each([' ab ', 'a'.repeat(2001)])('a question of no sensible length is refused', (query) => {
  expect(() => searchTerms(query)).toThrow('Опишите нужную возможность (3–2000 символов)')
})

test('a title counts more than a tag, a tag more than a summary; equals stand by id', () => {
  const items = [
    catalogServer({ id: 'summary', summary: { ru: 'Работа с Git' } }),
    catalogServer({ id: 'b', title: { en: 'Git' } }),
    catalogServer({ id: 'tag', tags: ['git'] }),
    catalogServer({ id: 'a', title: { en: 'Git' } }),
    catalogServer({ id: 'other' }),
  ]
  expect(ids('git', items)).toEqual(['a', 'b', 'tag', 'summary'])
  const many = Array.from({ length: 31 }, (_, place) => catalogServer({ id: `${100 - place}`, tags: ['git'] }))
  expect(ids('git', many)).toEqual(
    many
      .map(({ id }) => id)
      .sort((a, b) => a.localeCompare(b))
      .slice(0, 30),
  )
})

test('what needs the hands of the user says so', () => {
  const byHandOnly = (id: string, via: string) =>
    catalogServer({ id, tags: ['git'], install: { via } as CatalogItem['install'] })
  const items = [
    byHandOnly('plugin', 'plugin'),
    byHandOnly('senseless', 'mcp-add-json'),
    byHandOnly('senseless-too', 'skill-copy'),
    catalogSkill({ id: 'loose', tags: ['git'] }, 'main'),
    catalogSkill({ id: 'pinned', tags: ['git'] }),
    catalogServer({ id: 'shown', tags: ['git'], availability: 'source-only' }),
  ]
  const byHand = 'Нужна ручная установка плагина или закреплённая версия'
  expect(find('git', items)).toMatchObject([
    { item: { id: 'loose' }, automatic: false, reason: byHand },
    { item: { id: 'pinned' }, automatic: true, reason: 'Совпадения: git' },
    { item: { id: 'plugin' }, automatic: false, reason: byHand },
    { item: { id: 'senseless' }, automatic: false, reason: byHand },
    { item: { id: 'senseless-too' }, automatic: false, reason: byHand },
    { item: { id: 'shown' }, automatic: false, reason: byHand },
  ])
})
