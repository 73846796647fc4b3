import { expect, test } from 'vitest'
import type { CatalogItem } from '#shared/library/items'
import { ownVariable, variablesFor } from './variables.ts'

test('no key goes by a name that steers the programs that get it', () => {
  const item = { id: 'mcp:test/demo', install: { via: 'mcp-add-json' } } as CatalogItem
  const variableOf = variablesFor(item, { isOthers: () => false, storedSecretEnv: () => ({}) })
  const keepsName = ['Authorization', 'GITHUB_TOKEN', 'HOME_TOKEN']
  const steering = ['NODE_OPTIONS', 'PythonPath', 'BASH_ENV', 'TMP', 'OPENAI_API_KEY', 'https_proxy', 'YELTO_X']
  expect(keepsName.map(variableOf)).toEqual(keepsName)
  expect(steering.map(variableOf)).toEqual(steering.map((name) => ownVariable(item.id, name)))
})
