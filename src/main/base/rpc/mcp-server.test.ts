import { execFile } from 'node:child_process'
import { mkdtempSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { writeJsonAtomicSync } from '#shared/platform'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import {
  codexServer,
  codexServerWithToken,
  type McpServer,
  type McpServerOptions,
  startMcpServer,
  stdioServerEntry,
  type ToolCall,
} from './index.ts'

const require = createRequire(import.meta.url)
const TOKEN = 'secret'
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** Under the names that the conformance scenarios call. */
const TOOLS: Record<string, (call: ToolCall<string>) => ReturnType<McpServerOptions<string>['call']>> = {
  test_simple_text: async () => 'This is a simple text response for testing.',
  test_image_content: async () => ({ content: [{ type: 'image', data: PIXEL, mimeType: 'image/png' }] }),
  test_error_handling: async () => {
    throw new Error('This tool intentionally returns an error for testing')
  },
  wait: ({ signal }) =>
    new Promise((_resolve, reject) => signal.addEventListener('abort', () => reject(new Error('ended')))),
}

let folder: string
let server: McpServer
const calls: ToolCall<string>[] = []
const clients: Client[] = []

const start = (port = 0) =>
  startMcpServer<string>({
    name: 'test',
    version: '1',
    port,
    callerOf: (token) => (token === TOKEN ? 'me' : undefined),
    instructions: (caller) => `for ${caller}`,
    tools: () => Object.keys(TOOLS).map((name) => ({ name, description: name, inputSchema: { type: 'object' } })),
    call(call) {
      calls.push(call)
      return TOOLS[call.name]!(call)
    },
  })

async function connect(
  transport: ConstructorParameters<typeof StreamableHTTPClientTransport>[0] | StdioClientTransport,
) {
  const client = new Client({ name: 'test', version: '1' })
  clients.push(client)
  await client.connect(transport instanceof URL ? new StreamableHTTPClientTransport(transport) : (transport as never))
  return client
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'rpc-'))
  vi.stubEnv('YELTO_DATA_DIR', folder)
  server = await start()
})
afterEach(async () => {
  vi.useRealTimers()
  await Promise.all(clients.splice(0).map((client) => client.close()))
  calls.length = 0
  server.stop()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

test('the scenarios of the conformance suite that concern a server of tools pass', async () => {
  const suite = require.resolve('@modelcontextprotocol/conformance/dist/index.js')
  // As published it asks Node 20 for a function that only later versions have, and never calls it here.
  const program = join(dirname(suite), 'node20.js')
  // Another run of the tests may be reading it.
  writeFileSync(`${program}.${process.pid}`, readFileSync(suite, 'utf8').replace(/globSync as \w+,/, ''))
  renameSync(`${program}.${process.pid}`, program)
  const scenarios = [
    'server-initialize',
    'ping',
    'tools-list',
    'dns-rebinding-protection',
    'server-sse-multiple-streams',
    'tools-call-simple-text',
    'tools-call-image',
    'tools-call-error',
  ]
  const failed: string[] = []
  const run = (scenario: string) => {
    const args = [program, 'server', '--url', server.urlFor(TOKEN), '--scenario', scenario]
    return promisify(execFile)(process.execPath, args, { cwd: folder }).catch(({ stdout }) => failed.push(stdout))
  }
  await Promise.all(scenarios.map(run))
  expect(failed).toEqual([])
  expect(calls.map(({ name }) => name)).toEqual(expect.arrayContaining(Object.keys(TOOLS).slice(0, 3)))
})

test.each([
  ['another host name', { host: 'evil.example' }, 403],
  ['a name of this machine', { host: 'localhost:80' }, 200],
  ['an address of this machine', { host: '[::1]:80' }, 200],
  ['the origin of a web page', { origin: 'https://evil.example' }, 403],
  ['no token', { path: '/mcp/' }, 401],
  ['a wrong token', { path: '/mcp/secreT' }, 401],
  ['another path', { path: '/other' }, 404],
  ['another method', { method: 'DELETE' }, 405],
  ['no JSON', { body: '{' }, 400],
  ['a batch', { body: '[]' }, 400],
  ['a notification', { body: '{"jsonrpc":"2.0","method":"notifications/initialized"}' }, 202],
  ['the token as a bearer', { path: '/mcp/', authorization: `Bearer ${TOKEN}` }, 200],
])('a request with %s', async (_name, how, status) => {
  const {
    path = `/mcp/${TOKEN}`,
    method = 'POST',
    body = '{"jsonrpc":"2.0","id":1,"method":"ping"}',
    ...headers
  } = how as Record<string, string>
  const answer = await new Promise((resolve, reject) => {
    request({ port: server.port, path, method, headers, agent: false }, (response) => {
      response.resume()
      resolve(response.statusCode)
    })
      .on('error', reject)
      .end(body)
  })
  expect(answer).toBe(status)
})

test('a call ends when its program takes it back, hangs up or loses its access', async () => {
  const client = await connect(new URL(server.urlFor(TOKEN)))
  const taken = new AbortController()
  const call = (signal?: AbortSignal) => client.callTool({ name: 'wait', arguments: { a: 1 } }, undefined, { signal })
  const began = (count: number) => vi.waitFor(() => expect(calls).toHaveLength(count))

  const first = call(taken.signal)
  await began(1)
  taken.abort()
  await expect(first).rejects.toThrow()
  await vi.waitFor(() => expect(calls[0]!.signal.aborted).toBe(true))

  const second = call()
  await began(2)
  server.cancelCalls(TOKEN)
  expect(await second).toMatchObject({ isError: true, content: [{ text: 'ended' }] })

  const third = call().catch(() => {})
  await began(3)
  expect(calls[2]).toMatchObject({ caller: 'me', args: { a: 1 }, signal: { aborted: false } })
  await client.close()
  await third
  await vi.waitFor(() => expect(calls[2]!.signal.aborted).toBe(true))
})

test('only where it is allowed, a program gives its access back and a page without an origin is refused', async () => {
  const given: string[] = []
  const running = vi.fn<(call: ToolCall<string>) => Promise<string>>((call) => TOOLS.wait!(call) as Promise<string>)
  const strict = await startMcpServer<string>({
    name: 'strict',
    version: '1',
    port: 0,
    instructions: () => '',
    tools: () => [],
    call: running,
    callerOf: (token) => (given.includes(token) ? undefined : token),
    giveBack: (token) => given.push(token),
    refusesNullOrigin: true,
  })
  const ask = async (url: string, method: string, headers = {}) => (await fetch(url, { method, headers })).status
  const url = strict.urlFor(TOKEN)
  expect(await ask(url, 'DELETE', { origin: 'null' })).toBe(403)
  const message = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'wait' } }
  const open = fetch(url, { method: 'POST', body: JSON.stringify(message) }).then((answer) => answer.json())
  await vi.waitFor(() => expect(running).toHaveBeenCalled())
  expect([await ask(url, 'DELETE'), await ask(url, 'DELETE')]).toEqual([200, 401])
  expect(await open).toMatchObject({ result: { isError: true } })
  expect(await ask(server.urlFor(TOKEN), 'DELETE')).toBe(405)
  strict.stop()
})

test('a long call tells of its progress, so that no client gives up on it', async () => {
  const client = await connect(new URL(server.urlFor(TOKEN)))
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const onprogress = vi.fn()
  const answer = client.callTool({ name: 'wait' }, undefined, { onprogress })
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  for (const count of [1, 2]) {
    vi.advanceTimersByTime(15_000)
    await vi.waitUntil(() => onprogress.mock.calls.length >= count)
  }
  server.cancelCalls(TOKEN)
  expect(await answer).toMatchObject({ content: [{ text: 'ended' }] })
})

test('through the bridge a program outlives a restart of the application', async () => {
  const file = join(folder, 'address.json')
  const publish = () => writeJsonAtomicSync(file, { url: server.urlFor(TOKEN) }, { backup: false })
  publish()
  const bridge = new StdioClientTransport(stdioServerEntry({ file }))
  const client = await connect(bridge)
  expect(client.getInstructions()).toBe('for me')
  // The name by which `killall` looks.
  if (process.platform === 'linux') expect(readFileSync(`/proc/${bridge.pid}/comm`, 'utf8')).toMatch(/^YeltoCode/)
  expect((await client.listTools()).tools).toHaveLength(4)

  const cut = client.callTool({ name: 'wait' })
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  server.stop()
  await expect(cut).rejects.toThrow('YeltoCode не ответил')

  const patient = client.callTool({ name: 'test_simple_text' })
  server = await start()
  publish()
  expect(await patient).toMatchObject({ content: [{ type: 'text' }] })
})

test('the bridge also starts after an upgrade has removed the Node.js of the application', async () => {
  const { execPath } = process
  process.execPath = join(folder, 'gone')
  const { env, ...entry } = stdioServerEntry({ url: server.urlFor(TOKEN) })
  process.execPath = execPath
  const client = await connect(new StdioClientTransport({ ...entry, env: { ...env, PATH: dirname(execPath) } }))
  expect((await client.listTools()).tools).toHaveLength(4)
})

const PROXY = 'HTTP_PROXY=http://proxy.corp:3128'

test.each(['', PROXY, `${PROXY}\nNO_PROXY="localhost,127.0.0.1"`, 'NO_PROXY=127.0.0.0/8'])(
  'Codex reaches a server by itself where its own file says "%s"',
  (text) => {
    writeFileSync(join(folder, '.env'), text)
    const env = { CODEX_HOME: folder }
    const url = server.urlFor(TOKEN)
    const way = { url: url.slice(0, -TOKEN.length), bearer_token_env_var: 'ACCESS' }
    expect(codexServer(url, 'ACCESS', env)).toEqual({ env: { ACCESS: TOKEN }, server: way })
    expect(codexServerWithToken(url, env)).toEqual({ url })
  },
)

test.each([
  `${PROXY}\nNO_PROXY=localhost`,
  `${PROXY}\nNO_PROXY=*`,
  'ALL_PROXY=socks5://127.0.0.1:1080\nNO_PROXY=localhost',
  'NO_PROXY=.corp', // beside a proxy in the environment
])('no proxy gets the access of a Codex whose own file says "%s"', async (text) => {
  writeFileSync(join(folder, '.env'), text)
  const env = { CODEX_HOME: folder }
  const url = server.urlFor(TOKEN)
  const hidden = codexServer(url, 'ACCESS', env)
  expect(JSON.stringify(hidden.server)).not.toContain(TOKEN)
  for (const entry of [{ ...hidden.server, env: hidden.env }, codexServerWithToken(url, env)]) {
    if (!('command' in entry && entry.command)) expect.fail('Codex would ask the proxy')
    const client = await connect(new StdioClientTransport(entry))
    expect((await client.listTools()).tools).toHaveLength(4)
  }
})
