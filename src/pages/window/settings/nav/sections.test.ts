import { expect, test } from 'vitest'
import { filterNav, NAV } from './sections.ts'

test.each([
  ['шрифты', ['terminal']],
  ['темы', []],
  ['прокси vpn', ['network']],
  ['отошел', ['notifications']],
  ['  ', NAV.map(({ id }) => id)],
])('the settings search for "%s"', (query, ids) => {
  expect(filterNav(query).map(({ id }) => id)).toEqual(ids)
})
