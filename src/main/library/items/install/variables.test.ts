import { expect, test } from 'vitest'
import type { CatalogItem } from '#shared/library/items'
import { ownVariable, variablesFor } from './variables.ts'

test('no key goes by a name that the programs which get it would obey, or that a shell would drop', () => {
  const item = { id: 'mcp:test/demo', inputs: [], install: { via: 'mcp-add-json' } } as unknown as CatalogItem
  const variableOf = variablesFor(item, { isOthers: () => false, storedSecretEnv: () => ({}) }, { scope: 'user' })
  const obeyed = ['DATABASE_URL', 'NODE_OPTIONS', 'OPENAI_API_KEY', 'TMP']
  expect(obeyed.map(variableOf)).toEqual(obeyed.map((name) => `YELTO_KEY_${name}`))
  const others = ['PythonPath', 'https_proxy', 'X-Api-Key', 'X-API-KEY']
  expect(others.map(variableOf)).toEqual(others.map((name) => ownVariable(item.id, name)))
  expect(variableOf('Authorization')).toBe('Authorization')
})
