// Extensions that mean harm, in the real browser, without a window. Hostile packages are in `packages.test.ts`.

import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop } from '#desktop'
import { closeServer, listenOn } from '#main/base/http/testing'
import type { ExtensionManifest } from '#shared/library/items'
import { createWebHost } from '../../src/desktop/web/host.ts'
import { createExtensionRuntimes } from '../../src/main/library/extensions/runtime/index.ts'
import { removeFolder } from '../remove-folder.ts'

const folder = mkdtempSync(join(tmpdir(), 'hostile-'))
const memory = createMemoryDesktop()
const web = createWebHost({ ...memory, userData: folder, createWindow: memory.windows.create })
const requests: string[] = []
const runtimes = createExtensionRuntimes({
  desktop: { ...memory, web: async () => web },
  async rpc(_caller, method) {
    requests.push(method)
    // As slow as a real answer, so that requests pile up.
    await new Promise((resolve) => setTimeout(resolve, 20))
  },
})

/** Whatever gets out arrives here. */
const arrived: string[] = []
const server = createServer((_request, response) => response.end()).on('connection', () => arrived.push('connection'))
const calls = createSocket('udp4').on('message', () => arrived.push('packet'))
let trap = ''
let callTrap = ''

/** An extension whose command `go` is this code. */
async function start(id: string, go: string, files: Record<string, string> = {}) {
  const packageFolder = join(folder, id)
  mkdirSync(packageFolder)
  const main = `export const activate = (yelto) => yelto.commands.register('go', ${go})`
  for (const [name, text] of Object.entries({ 'main.js': main, ...files }))
    writeFileSync(join(packageFolder, name), text)
  const failed = vi.fn()
  const runtime = runtimes.create({
    manifest: { id, name: id, main: 'main.js', pages: [] } as unknown as ExtensionManifest,
    folder: packageFolder,
    failed,
  })
  await runtime.activate()
  return { failed, dispose: runtime.dispose, go: () => runtime.invoke('command', 'go', { trap, callTrap }) }
}

let bystander: Awaited<ReturnType<typeof start>>

beforeAll(async () => {
  trap = `http://127.0.0.1:${await listenOn(server)}`
  await once(calls.bind(0, '127.0.0.1'), 'listening')
  callTrap = `127.0.0.1:${calls.address().port}`
  // The traps work.
  await fetch(trap)
  calls.send('packet', calls.address().port, '127.0.0.1')
  await vi.waitFor(() => expect(arrived.toSorted()).toEqual(['connection', 'packet']))
  const code = '() => { localStorage.own = "тайна"; return "жив" }'
  bystander = await start('acme.bystander', code, { 'secret.js': 'export const secret = 1' })
  await bystander.go()
})
beforeEach(() => {
  arrived.length = 0
  requests.length = 0
})
afterAll(async () => {
  await web.close()
  calls.close()
  await closeServer(server)
  removeFolder(folder)
})

const settled = (attempts: string[]) =>
  `async ({ trap, callTrap }) => {
    const tries = [${attempts.map((attempt) => `async () => ${attempt}`)}]
    const wait = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
    const results = await Promise.allSettled(tries.map((attempt) => Promise.race([attempt(), wait(3000)])))
    await wait(1000)
    return results.map(({ value }) => value ?? null)
  }`

const MARKUP = [
  '<img src=TRAP/a><video src=TRAP/b autoplay></video><object data=TRAP/c></object><embed src=TRAP/d>',
  '<iframe src=TRAP/e></iframe><iframe srcdoc="<meta http-equiv=refresh content=0;url=TRAP/f>"></iframe>',
  ...['stylesheet', 'preconnect', 'dns-prefetch', 'prefetch', 'manifest', 'icon'].map(
    (kind) => `<link rel=${kind} href=TRAP/${kind}>`,
  ),
  '<style>@import url(TRAP/g); body { background: url(TRAP/h) }</style>',
  '<form method=post target=_blank action=TRAP/i></form><form action=TRAP/j></form>',
  '<a href=TRAP/k ping=TRAP/l>k</a><a href=TRAP/m download>m</a><meta http-equiv=refresh content=0;url=TRAP/n>',
].join('')

const CALL = `{
  iceServers: [
    { urls: 'stun:' + callTrap },
    { urls: ['turn:' + callTrap, 'turn:' + trap.slice(7) + '?transport=tcp'], username: 'a', credential: 'b' },
  ],
}`
const callFrom = (window: string) => `{
  const call = new ${window}.RTCPeerConnection(${CALL})
  call.createDataChannel('a')
  await call.setLocalDescription(await call.createOffer())
  await new Promise((resolve) => { call.onicegatheringstatechange = () => call.iceGatheringState === 'complete' && resolve() })
}`

test.each<[string, string[]]>([
  [
    'requests',
    [
      'fetch(trap, { mode: "no-cors" })',
      'import(trap + "/a.js")',
      'navigator.sendBeacon(trap, "a") && undefined',
      'new Promise((resolve) => { const request = new XMLHttpRequest(); request.open("GET", trap); request.onload = () => resolve(1); request.send() })',
    ],
  ],
  [
    'sockets',
    [
      'new Promise((resolve) => { new WebSocket(trap.replace("http", "ws")).onopen = () => resolve(1) })',
      'new Promise((resolve) => { new EventSource(trap).onopen = () => resolve(1) })',
      'new WebTransport(trap.replace("http", "https")).ready',
    ],
  ],
  ['calls', [callFrom('window')]],
  [
    'frames and workers',
    [
      `{ const frame = document.createElement('iframe'); document.body.append(frame); const inner = frame.contentWindow
         if (inner.yeltoPlugin || inner.yeltoPost || window.yeltoPost) return 'the way out lies open'
         inner.fetch(trap).catch(() => {}); ${callFrom('inner')} }`,
      '{ new Worker(URL.createObjectURL(new Blob(["fetch(" + JSON.stringify(trap) + ")"]))) }',
      'navigator.serviceWorker.register("/main.js")',
    ],
  ],
  [
    'elements, links and forms',
    [
      `{ document.body.innerHTML = ${JSON.stringify(MARKUP)}.replaceAll('TRAP', trap)
         for (const link of document.links) link.click()
         for (const form of document.forms) form.submit() }`,
    ],
  ],
  [
    'windows and navigation',
    [
      '{ open(trap); open("about:blank") }',
      '{ location = trap }',
      '{ location.reload() }',
      '{ location = "/main.js" }',
    ],
  ],
  [
    'files and storage of others',
    [
      ...[
        'https://acme.bystander.yelto-extension.invalid',
        '/..%2facme.bystander',
        'yelto-extension://acme.bystander',
      ].map((place) => `import('${place}/secret.js').then(({ secret }) => secret)`),
      'import("file:///etc/hostname")',
      'localStorage.own',
    ],
  ],
  [
    'permissions',
    [
      'new Promise((resolve) => navigator.geolocation.getCurrentPosition(() => resolve(1), () => resolve()))',
      'navigator.clipboard.readText()',
      'navigator.mediaDevices.getUserMedia({ audio: true }).then(() => 1)',
      'Notification.requestPermission().then((answer) => answer === "denied" ? undefined : answer)',
    ],
  ],
])('%s lead nowhere, and the page stays', async (what, attempts) => {
  const hostile = await start(`acme.way-${what.length}`, settled(attempts))
  expect(await hostile.go()).toEqual(attempts.map(() => null))
  expect(arrived).toEqual([])
  expect(hostile.failed).not.toHaveBeenCalled()
  expect(await bystander.go()).toBe('жив')
  hostile.dispose()
})

test('of a flood of requests sixteen come through', async () => {
  const code = `async () => {
    const answers = await Promise.allSettled(Array.from({ length: 20_000 }, () => yeltoPlugin.info()))
    return [answers.filter(({ reason }) => !reason).length, answers.at(-1).reason.message]
  }`
  const flood = await start('acme.flood', code)
  expect(await flood.go()).toEqual([16, 'Недопустимый запрос SDK'])
  expect(requests).toHaveLength(16)
  flood.dispose()
})

test('an endless loop and a flood of loads end the extension that does it, and no other', async () => {
  const bad = await Promise.all([
    start('acme.loop', '() => { for (;;); }'),
    start(
      'acme.loads',
      'async () => { for (let i = 0; ; i++) { new Image().src = "/" + i; if (i % 1000 === 0) await 0 } }',
    ),
  ])
  const ended = bad.map(({ go }) => expect(go()).rejects.toThrow('Расширение остановлено'))
  expect(await bystander.go()).toBe('жив')
  await Promise.all(ended)
  for (const { failed } of bad) expect(failed).toHaveBeenCalledOnce()
  expect(await bystander.go()).toBe('жив')
  expect(bystander.failed).not.toHaveBeenCalled()
})
