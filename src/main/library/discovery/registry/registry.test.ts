import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, test } from 'vitest'
import { configuration } from '#main/base/platform'
import { registryItems } from './items.ts'
import { searchMcpRegistry } from './search.ts'

const NPM = 'https://npm.example.test'
const SECRET = `\${YELTO_MCP_C5435CD81A8F9F0D}`

type Fields = Record<string, unknown>
const row = (server: Fields, official: Fields = {}) => ({
  server: { name: 'io.example/demo', version: '1.2.3', description: 'Проба', ...server },
  _meta: { 'io.modelcontextprotocol.registry/official': { status: 'active', isLatest: true, ...official } },
})
const npm = (fields: Fields = {}) => ({
  registryType: 'npm',
  identifier: '@example/demo',
  version: '1.2.3',
  transport: { type: 'stdio' },
  ...fields,
})
const remote = (fields: Fields = {}) => ({ type: 'streamable-http', url: 'https://example.test/mcp', ...fields })

test('a server of the list becomes an item for each way of running it', () => {
  const packages = [
    npm({
      registryBaseUrl: `${NPM}/`,
      environmentVariables: [{ name: 'API_KEY', isRequired: true, description: 'Ключ' }],
      packageArguments: [
        { type: 'named', name: '--port', value: '3000' },
        { type: 'positional', value: 'fast' },
      ],
    }),
  ]
  const { items, skipped } = registryItems([row({ title: 'Demo', remotes: [remote()], packages })], NPM)
  expect(skipped).toBe(0)
  expect(items).toMatchObject([
    {
      id: 'registry:io.example/demo@1.2.3:remote-0',
      title: { ru: 'Demo · remote' },
      install: { mcpJson: { type: 'http', url: 'https://example.test/mcp', headers: {} } },
    },
    {
      id: 'registry:io.example/demo@1.2.3:package-0',
      slug: 'registry-e13cddbab26e9782',
      title: { ru: 'Demo · npm' },
      inputs: [{ env: 'YELTO_MCP_C5435CD81A8F9F0D', type: 'secret', required: true, labelRu: 'API_KEY: Ключ' }],
      install: {
        name: 'registry-e13cddbab26e9782',
        mcpJson: {
          command: 'npx',
          args: ['--yes', `--registry=${NPM}`, '@example/demo@1.2.3', '--port', '3000', 'fast'],
          env: { API_KEY: SECRET },
        },
      },
    },
  ])
})

test('a key inside a header is an input of its own', () => {
  const authorization = { name: 'Authorization', value: 'Bearer {api_key}', variables: { api_key: {} } }
  const { items } = registryItems([row({ remotes: [remote({ headers: [authorization] })] })], NPM)
  const [{ inputs, install }] = items as [(typeof items)[0]]
  expect(inputs).toMatchObject([{ type: 'secret', labelRu: 'Authorization_api_key' }])
  expect(install).toMatchObject({ mcpJson: { headers: { Authorization: `Bearer \${${inputs[0]!.env}}` } } })
})

/** Each value names the next one a hundred times. */
const nested = (depth: number): Fields =>
  depth === 0 ? { value: 'x' } : { value: '{a}'.repeat(100), variables: { a: nested(depth - 1) } }

test.each<[string, Fields, Fields?]>([
  ['an older version', { remotes: [remote()] }, { isLatest: false }],
  ['a deleted entry', { remotes: [remote()] }, { status: 'deleted' }],
  ['a name without a namespace', { name: 'demo', remotes: [remote()] }],
  ['nothing to run', {}],
  ['plain HTTP', { remotes: [remote({ url: 'http://example.test/' })] }],
  ['a placeholder in the address', { remotes: [remote({ url: 'https://{host}/' })] }],
  ['a key in the open', { remotes: [remote({ headers: [{ name: 'Authorization', value: 'Bearer abc' }] })] }],
  ['a header of the connection', { remotes: [remote({ headers: [{ name: 'Host', value: 'a' }] })] }],
  ['a header given twice', { remotes: [remote({ headers: ['X-A', 'x-a'].map((name) => ({ name, value: 'a' })) })] }],
  ['a range of versions', { packages: [npm({ version: '^1.2.3' })] }],
  ['another package registry', { packages: [npm({ registryType: 'pypi' })] }],
  ['another npm registry', { packages: [npm({ registryBaseUrl: 'https://evil.test' })] }],
  ['another runtime', { packages: [npm({ runtimeHint: 'bunx' })] }],
  ['options of the runtime', { packages: [npm({ runtimeArguments: [{ type: 'positional', value: '-y' }] })] }],
  ['options of Node', { packages: [npm({ environmentVariables: [{ name: 'NODE_OPTIONS' }] })] }],
  ['a key among the arguments', { packages: [npm({ packageArguments: [{ type: 'positional', isSecret: true }] })] }],
  ['a value without an end', { remotes: [remote({ headers: [{ name: 'X-A', ...nested(4) }] })] }],
  ['a choice of values', { packages: [npm({ environmentVariables: [{ name: 'A', choices: ['x'] }] })] }],
])('%s is refused and counted', (_name, server, official) => {
  expect(registryItems([row(server, official)], NPM)).toEqual({ items: [], skipped: 1 })
})

const ends: (() => unknown)[] = []
afterEach(() => {
  for (const end of ends.splice(0)) end()
})

/** The list answers one page after the other, the last one again and again. */
async function serveList(...pages: unknown[]) {
  const asked: URLSearchParams[] = []
  const server = createServer((request, response) => {
    asked.push(new URL(request.url!, 'http://x').searchParams)
    const page = pages[Math.min(asked.length, pages.length) - 1]
    if (typeof page === 'number') response.writeHead(page, { location: '/elsewhere' })
    response.end(typeof page === 'string' ? page : JSON.stringify(page))
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const before = { ...configuration }
  const mcpRegistry = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  Object.assign(configuration, { mcpRegistry, npmRegistry: NPM })
  ends.push(
    () => server.close(),
    () => server.closeAllConnections(),
    () => Object.assign(configuration, before),
  )
  return asked
}

const page = (rows: number, nextCursor?: string) => ({
  servers: Array.from({ length: rows }, (_, place) => row({ name: `io.example/${nextCursor}-${place}` })),
  metadata: { nextCursor },
})

test('at most three pages are read, and the note says so', async () => {
  const asked = await serveList(page(50, 'a'), page(50, 'b'), page(50, 'c'))
  const { note } = await searchMcpRegistry(' demo ')
  expect(note).toBe(
    'MCP Registry: записей 150, неподдерживаемых и отклонённых вариантов 150; показаны первые 150, уточните запрос. Реестр не гарантирует безопасность.',
  )
  expect(asked.map((query) => Object.fromEntries(query))).toEqual([
    { search: 'demo', version: 'latest', limit: '50' },
    { search: 'demo', version: 'latest', limit: '50', cursor: 'a' },
    { search: 'demo', version: 'latest', limit: '50', cursor: 'b' },
  ])
})

test('the same server on two pages is one item', async () => {
  const same = { servers: [row({ packages: [npm()] })] }
  await serveList({ ...same, metadata: { nextCursor: 'a' } }, same)
  expect((await searchMcpRegistry('demo')).items).toHaveLength(1)
})

test.each<[reason: string | RegExp, ...pages: unknown[]]>([
  ['Некорректный ответ MCP Registry', page(51)],
  ['Некорректный ответ MCP Registry', {}],
  ['Некорректная пагинация MCP Registry', page(1, 'a')],
  ['MCP Registry недоступен; список не считается пустым', page(1, 'a'), 503],
  ['Ответ реестра слишком большой', ' '.repeat(4 * 1024 * 1024 + 1)],
  [/JSON/, '{"servers": ['],
  [/fetch failed/, 302],
])('a list that can not be read whole is a failure: %s', async (reason, ...pages) => {
  await serveList(...pages)
  await expect(searchMcpRegistry('demo')).rejects.toThrow(reason)
})

test.each(['a', 'браузер', 'a'.repeat(101)])('"%s" is not sent to the list', async (query) => {
  const asked = await serveList(page(0))
  await expect(searchMcpRegistry(query)).rejects.toThrow('Для MCP Registry введите отдельное имя/тему латиницей')
  expect(asked).toEqual([])
})
