import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { createRequire } from 'node:module'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { McpServerRecord } from '#shared/library/items'
import { platform, sha256 } from '#shared/platform'
import { freePort } from '../../../../../tests/free-port.ts'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { fetchEnvironment } from './environment.ts'
import { type ProbeRequest, probeMcp } from './probe.ts'

const EVERYTHING = createRequire(import.meta.url).resolve('@modelcontextprotocol/server-everything/dist/index.js')
const STOPPED = 'Проверка MCP остановлена или истекло время ожидания'
const KEY = `\${KEY}`
const FAILED = /^MCP не прошёл проверку/

let folder: string
const ends: (() => unknown)[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'probe-'))
})
afterEach(async () => {
  for (const end of ends.splice(0)) await end()
  removeFolder(folder)
})

const probe = (server: McpServerRecord, rest: Partial<ProbeRequest> = {}, signal = new AbortController().signal) =>
  probeMcp(
    {
      server,
      inputs: {},
      cwd: folder,
      allowLocal: true,
      ownPorts: [],
      confirmed: true,
      requiredTools: [],
      timeoutMs: 60_000,
      ...rest,
    },
    signal,
  )

async function serve(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1')
  await once(server, 'listening')
  ends.push(() => {
    server.close()
    server.closeAllConnections()
  })
  return (server.address() as AddressInfo).port
}

interface ToolPage {
  tools: string[]
  nextCursor?: string
}

/** A server over HTTP that declares tools page by page; the first one has no cursor. */
async function servePages(pages: Record<string, ToolPage>) {
  const asked: string[] = []
  const port = await serve(async (request, response) => {
    asked.push(request.method!)
    if (request.method !== 'POST') return void response.writeHead(405).end()
    const { id, method, params } = (await json(request)) as {
      id?: number
      method: string
      params?: { cursor?: string }
    }
    if (id === undefined) return void response.writeHead(202).end()
    const { tools, nextCursor } = pages[params?.cursor ?? ''] ?? { tools: [] }
    const declared = { tools: tools.map((name) => ({ name, inputSchema: { type: 'object' } })), nextCursor }
    const hello = {
      protocolVersion: '2025-06-18',
      capabilities: { tools: {} },
      serverInfo: { name: 't', version: '1' },
    }
    const result = method === 'initialize' ? hello : declared
    response.setHeader('content-type', 'application/json').end(JSON.stringify({ jsonrpc: '2.0', id, result }))
  })
  return { server: { type: 'http', url: `http://127.0.0.1:${port}/mcp` }, port, asked }
}

const names = (count: number) => Array.from({ length: count }, (_, place) => `tool_${place}`)
const pagesOf = (count: number, last?: string): Record<string, ToolPage> =>
  Object.fromEntries(
    names(count).map((name, place) => {
      const nextCursor = place < count - 1 ? `page ${place + 1}` : last
      return [place === 0 ? '' : `page ${place}`, { tools: [name], nextCursor }]
    }),
  )

test.each(['stdio', 'streamableHttp', 'sse'])('a real server over %s declares its tools', async (transport) => {
  let server: McpServerRecord = { command: process.execPath, args: [EVERYTHING, 'stdio'] }
  if (transport !== 'stdio') {
    const port = await freePort()
    const child = spawn(process.execPath, [EVERYTHING, transport], {
      env: { ...process.env, PORT: String(port) },
      stdio: 'ignore',
    })
    ends.push(() => child.kill('SIGKILL'))
    await vi.waitFor(() => fetch(`http://127.0.0.1:${port}/none`))
    const [type, path] = transport === 'sse' ? ['sse', 'sse'] : ['http', 'mcp']
    server = { type, url: `http://127.0.0.1:${port}/${path}` }
  }
  const { toolNames, toolsHash } = await probe(server, { requiredTools: ['echo'] })
  expect(toolNames).toContain('get-sum')
  expect(toolsHash).toMatch(/^[\da-f]{64}$/)
  expect(await probe(server)).toEqual({ toolNames, toolsHash })
})

test.each<[name: string, pages: Record<string, ToolPage>, passes: boolean, required?: string]>([
  ['1000 tools', { '': { tools: names(1000) } }, true],
  ['1001 tools', { '': { tools: names(1001) } }, false],
  ['no tool', { '': { tools: [] } }, false],
  ['a tool declared twice', { '': { tools: ['a', 'a'] } }, false],
  ['a name that is none', { '': { tools: ['a b'] } }, false],
  ['the tool that was asked for', { '': { tools: ['a', 'b'] } }, true, 'b'],
  ['another tool than was asked for', { '': { tools: ['a'] } }, false, 'b'],
  ['21 pages', pagesOf(21), true],
  ['a 22nd page', pagesOf(21, 'more'), false],
  ['pages in a circle', pagesOf(2, 'page 1'), false],
])('%s', async (_name, pages, passes, required) => {
  const { server } = await servePages(pages)
  const outcome = probe(server, { requiredTools: required ? [required] : [] })
  if (passes) expect((await outcome).toolNames).toEqual(Object.values(pages).flatMap(({ tools }) => tools))
  else await expect(outcome).rejects.toThrow(FAILED)
})

test('a key in the name of a tool is hidden, and the digest is over what the server declared', async () => {
  const { server } = await servePages({ '': { tools: ['get_abc'] } })
  const { toolNames, toolsHash } = await probe(server, { inputs: { KEY: 'abc', NONE: '' } })
  expect(toolNames).toEqual(['get_[redacted]'])
  expect(toolsHash).toBe(sha256('[{"name":"get_abc","inputSchema":{"type":"object"}}]'))
})

test('an address that the probe may not reach gets no request', async () => {
  const { server, port, asked } = await servePages({ '': { tools: ['a'] } })
  await expect(probe(server, { allowLocal: false })).rejects.toThrow(FAILED)
  await expect(probe(server, { ownPorts: [port] })).rejects.toThrow(FAILED)
  await expect(probe({ ...server, headers: { Cookie: 'a=b' } })).rejects.toThrow(FAILED)
  expect(asked).toEqual([])
})

test('the key reaches the server and no address that it redirects to', async () => {
  const reached = vi.fn()
  const elsewhere = await serve((_request, response) => {
    reached()
    response.end()
  })
  let sent: string | undefined
  const port = await serve(({ headers }, response) => {
    sent = headers.authorization
    response.writeHead(307, { location: `http://127.0.0.1:${elsewhere}/` }).end()
  })
  const server = { type: 'http', url: `http://127.0.0.1:${port}/`, headers: { Authorization: `Bearer ${KEY}` } }
  await expect(probe(server, { inputs: { KEY: 'secret' } })).rejects.toThrow(FAILED)
  expect(sent).toBe('Bearer secret')
  expect(reached).not.toHaveBeenCalled()
})

test('an answer without an end is cut off', async () => {
  let written = 0
  const port = await serve((_request, response) => {
    response.writeHead(200, { 'content-type': 'application/json' })
    const piece = ' '.repeat(1024 * 1024)
    const more = () => {
      written++
      if (!response.destroyed) response.write(piece, more)
    }
    more()
  })
  await expect(probe({ type: 'http', url: `http://127.0.0.1:${port}/` })).rejects.toThrow(FAILED)
  expect(written).toBeLessThan(50)
})

test.each<[string, McpServerRecord]>([
  ['a path of programs', { command: 'touch', args: ['started'], env: { PATH: '/evil' } }],
  ['options of the runtime', { command: 'touch', args: ['started'], env: { NODE_OPTIONS: '--require=./evil' } }],
  ['a reference among the arguments', { command: 'touch', args: ['started', KEY] }],
  ['a reference without a value', { command: 'touch', args: ['started'], env: { A: KEY } }],
])('nothing starts with %s', async (_name, server) => {
  await expect(probe(server)).rejects.toThrow(FAILED)
  expect(existsSync(join(folder, 'started'))).toBe(false)
})

test('a server and what fetches it get the way to the network, and none of the user’s keys', async () => {
  const given = { https_proxy: 'http://proxy', NPM_CONFIG_REGISTRY: 'http://packages' }
  for (const [name, value] of Object.entries({ ...given, NPM_CONFIG__AUTH: 'ключ', GITHUB_TOKEN: 'ключ' })) {
    vi.stubEnv(name, value)
  }
  ends.push(() => vi.unstubAllEnvs())
  const tell = `require('node:fs').writeFileSync('env.json', JSON.stringify(process.env))`
  await expect(probe({ command: process.execPath, args: ['-e', tell] })).rejects.toThrow(FAILED)
  for (const env of [JSON.parse(readFileSync(join(folder, 'env.json'), 'utf8')), fetchEnvironment()]) {
    expect(env).toMatchObject({ ...given, PATH: process.env.PATH })
    expect(Object.values(env)).not.toContain('ключ')
  }
})

test('a server that will not end is ended with all that it started', async () => {
  const mark = `left-${Date.now()}`
  const script = join(folder, 'stubborn.cjs')
  writeFileSync(
    script,
    `require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', '${mark}'], { detached: true, stdio: 'ignore' }).unref()
     process.on('SIGTERM', () => {})
     setInterval(() => {}, 1000)`,
  )
  const left = async () => ((await platform.processTable()) ?? []).filter(({ cmd }) => cmd.includes(mark))
  const stop = new AbortController()
  const outcome = probe({ command: process.execPath, args: [script, mark] }, {}, stop.signal)
  outcome.catch(() => {})
  await vi.waitFor(async () => expect(await left()).toHaveLength(2))
  stop.abort()
  await expect(outcome).rejects.toThrow(STOPPED)
  await vi.waitFor(async () => expect(await left()).toEqual([]))
})

test('a time limit holds, and must be a sensible one', async () => {
  const silent = { type: 'http', url: `http://127.0.0.1:${await serve(() => {})}/` }
  await expect(probe(silent, { timeoutMs: 100 })).rejects.toThrow(STOPPED)
  for (const timeoutMs of [99, 60_001, 100.5]) {
    await expect(probe(silent, { timeoutMs })).rejects.toThrow('Некорректный таймаут проверки')
  }
  await expect(probe(silent, { confirmed: false })).rejects.toThrow('Подтвердите адрес или команду запуска MCP')
})
