import { expect, test } from 'vitest'
import { ownVariable } from '#main/library/items'
import type { CatalogInput, McpServerRecord } from '#shared/library/items'
import { discoveryServer, keysOf } from './server-entry.ts'
import { catalogInput, catalogServer } from './testing.ts'

const KEY = `\${KEY}`
const SEALED = `\${${ownVariable('mcp:demo', 'KEY')}}`
const PLACE = `\${PLACE}`
const inputs = [catalogInput('KEY'), catalogInput('PLACE', 'string')]
const values = { key: 'tok-123', place: 'eu' }

test.each<[name: string, template: McpServerRecord, entry: McpServerRecord]>([
  [
    'a local server',
    { command: 'run', args: ['--at', PLACE], env: { KEY, AT: `${PLACE}-1` } },
    { command: 'run', args: ['--at', 'eu'], env: { KEY: SEALED, AT: 'eu-1' } },
  ],
  [
    'a remote server',
    { type: 'http', url: `https://${PLACE}.example.test/mcp`, headers: { 'X-Api-Key': KEY } },
    { type: 'http', url: 'https://eu.example.test/mcp', headers: { 'X-Api-Key': SEALED } },
  ],
])('%s holds plain values and references to keys', (_name, template, entry) => {
  expect(discoveryServer(catalogServer({ inputs }, template), values)).toEqual(entry)
})

test('a key that was not given is left out', () => {
  const item = catalogServer({ inputs }, { command: 'run', env: { KEY, AT: PLACE } })
  expect(discoveryServer(item, { place: 'eu' }).env).toEqual({ AT: 'eu' })
})

test('the key of a header gets a variable too', () => {
  const item = catalogServer(
    { id: 'mcp:hog', inputs: [catalogInput('Authorization')] },
    { type: 'http', url: 'https://example.test/' },
  )
  const given = { authorization: ' tok-123 ' }
  const [[variable, key]] = Object.entries(keysOf(item, given)) as [[string, string]]
  expect(variable).toMatch(/^YELTO_MCP_[\dA-F]{16}$/)
  expect(key).toBe('tok-123')
  expect(discoveryServer(item, given).headers).toEqual({ Authorization: `Bearer \${${variable}}` })
})

test.each([
  ['once', {}, 'tok-123'],
  ['once', { Authorization: `Bearer ${KEY}` }, 'tok-123'],
  ['as typed', { Authorization: KEY }, 'Bearer tok-123'],
])('a key that was copied with the word before it is sent with that word %s: %j', (_how, headers, sent) => {
  const env = 'Authorization' in headers ? 'KEY' : 'Authorization'
  const item = catalogServer({ inputs: [catalogInput(env)] }, { type: 'http', url: 'https://example.test/', headers })
  expect(Object.values(keysOf(item, { [env.toLowerCase()]: 'Bearer tok-123' }))).toEqual([sent])
})

test.each<[reason: string, template: McpServerRecord, given?: Record<string, string>, inputs?: CatalogInput[]]>([
  ['Некорректные переменные подключения', { command: 'run' }, {}, [catalogInput('PATH')]],
  ['Некорректные переменные подключения', { command: 'run' }, {}, [inputs[0]!, { ...inputs[0]!, key: 'other' }]],
  ['Неизвестная переменная подключения', { command: 'run', args: [`\${HOME}`] }],
  ['Ключ нельзя передавать в URL или аргументах', { command: 'run', args: [KEY] }],
  ['Ключ нельзя передавать в URL или аргументах', { type: 'sse', url: `https://example.test/?key=${KEY}` }],
  ['В параметре недопустима вложенная переменная', { command: 'run', args: [PLACE] }, { place: KEY }],
  ['Открытый ключ в конфигурации запрещён', { command: 'run', args: [PLACE] }, { key: 'abc', place: 'xabcx' }],
  ['Опасная переменная окружения', { command: 'run', env: { NODE_OPTIONS: '-r x' } }],
  ['Ключ должен быть ссылкой на защищённое хранилище', { command: 'run', env: { API_TOKEN: 'tok' } }],
  [
    'Ключ должен быть ссылкой на защищённое хранилище',
    { type: 'http', url: '', headers: { Authorization: 'Bearer x' } },
  ],
  ['Некорректная конфигурация подключения', { command: 'run\0' }],
  ['Некорректная конфигурация подключения', {}],
])('%s', (reason, template, given = values, own = inputs) => {
  expect(() => discoveryServer(catalogServer({ inputs: own }, template), given)).toThrow(reason)
})
