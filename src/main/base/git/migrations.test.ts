import { expect, test } from 'vitest'
import { partedMigrations } from './migrations.ts'
import { testRepo } from './testing.ts'

const GOOSE = '-- +goose Up\nSELECT 1;\n'
const SQL = 'SELECT 1;\n'

test('of migrations with numbers those are found that a database would refuse or skip after the target’s', async () => {
  const cases: [own: string, target: string, text: string, isFound: boolean][] = [
    ['V42__price.sql', 'V42__stock.sql', SQL, true],
    ['V1.9__price.sql', 'V1_10__stock.kt', SQL, true],
    ['V1_10__price.sql', 'V1.9__stock.sql', SQL, false],
    ['000042_price.up.sql', '000042_stock.up.sql', SQL, true],
    ['20270101090000_price.up.sql', '20270101100000_stock.up.sql', SQL, true],
    ['20270101100000_price.up.sql', '20270101090000_stock.up.sql', SQL, false],
    ['00042_price.sql', '00042_stock.sql', GOOSE, true],
    // Most tools carry out late ones too.
    ['00042_price.sql', '00042_stock.sql', SQL, false],
    ['R__price.sql', 'R__stock.sql', SQL, false],
  ]
  const { root, git, commit } = testRepo({ 'a.txt': '' })
  const add = (side: 0 | 1) => commit(Object.fromEntries(cases.map((each, at) => [`${at}/${each[side]}`, each[2]])))
  git('checkout', '-q', '-b', 'own')
  add(0)
  git('checkout', '-q', '-b', 'target', 'HEAD~')
  add(1)
  const found = await partedMigrations(root, 'own', 'target')
  expect(found.sort()).toEqual(cases.flatMap(([, , , isFound], at) => (isFound ? `${at}` : [])))

  git('checkout', '-q', 'own')
  git('merge', '-q', 'target')
  expect(await partedMigrations(root, 'own', 'target')).toEqual([])
})
