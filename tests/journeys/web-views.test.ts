// The window layer's web views against the real browser, without a window.

import { execFileSync } from 'node:child_process'
import { lookup } from 'node:dns/promises'
import { once } from 'node:events'
import { existsSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type RequestListener } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { connect } from 'node:net'
import { hostname, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import {
  createMemoryDesktop,
  type PartitionRules,
  type ViewHandlers,
  type WebViewEvents,
  type WindowOpenRequest,
} from '#desktop'
import { closeServer, hasOpenSsl, listenOn, makeCertificate } from '#main/base/http/testing'
import { pidAlive } from '#shared/platform'
import { createPartition, type EnginePartition, type WholeView } from '../../src/desktop/web/partition.ts'
import { removeFolder } from '../remove-folder.ts'
import { RED_PDF } from './support/media-files.ts'

const WORLD = 'test'
const folder = mkdtempSync(join(tmpdir(), 'web-views-'))
const asked: IncomingMessage[] = []
const guardedAsked: unknown[] = []
/** The ways by which pages have reached another service of this machine. */
const reached = new Set<string>()
let allowed: string[] = []
let site = ''
let guardedPort = 0
let partition: EnginePartition
let opened: WholeView[] = []

const serve: RequestListener = (request, response) => {
  asked.push(request)
  const { pathname, searchParams } = new URL(request.url ?? '', site)
  const head = Object.fromEntries([...searchParams].filter(([name]) => name !== 'html'))
  if (pathname === '/private' && request.headers.authorization !== `Basic ${btoa('anna:good')}`) {
    response.writeHead(401, { 'www-authenticate': 'Basic realm="Store"' }).end('<title>refused</title>')
  } else {
    response.writeHead(head.location ? 302 : 200, { 'content-type': 'text/html; charset=utf-8', ...head })
    response.end(searchParams.get('html') ?? `<title>${pathname}</title>`)
  }
}
const server = createServer(serve)
const guarded = createServer((_request, response) => response.end()).on('connection', (socket) =>
  guardedAsked.push(socket),
)

const service = createServer((request, response) => {
  reached.add(request.url!.slice(1))
  response.writeHead(200, { 'access-control-allow-origin': '*', 'content-type': 'text/html' }).end()
}).on('upgrade', (request, socket) => {
  reached.add(request.url!.slice(1))
  socket.destroy()
})
let serviceUrl = ''

const rules: PartitionRules = {
  identity: ({ userAgent }) => ({
    userAgent,
    acceptLanguage: 'ru-RU',
    brands: [{ brand: 'Ours', version: '1' }],
    platform: 'Linux',
  }),
  blockedPorts: () => [guardedPort],
  localAccess: () => allowed,
  allowsRequest: ({ type, initiator }) => type === 'mainFrame' || !initiator.startsWith('file:'),
  localPolicy: "connect-src 'none'",
  scripts: [{ source: 'window.primed = true' }, { world: WORLD, source: 'yeltoPost(location.pathname)' }],
}

const partitionDeps = (name: string) => ({
  folder: join(folder, name),
  rules,
  scaleFactor: () => 1,
  clipboard: createMemoryDesktop().clipboard,
})
const startPartition = (idleMs?: number) => createPartition({ ...partitionDeps('data'), idleMs })

beforeAll(async () => {
  site = `http://127.0.0.1:${await listenOn(server)}`
  guardedPort = await listenOn(guarded)
  serviceUrl = `http://127.0.0.1:${await listenOn(service)}`
  // Would tell if the browser started another application.
  for (const name of ['xdg-open', 'xdg-email'])
    writeFileSync(join(folder, name), `#!/bin/sh\ntouch ${folder}/started`, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubEnv('LANG', 'C')
  partition = startPartition()
})

afterEach(() => {
  for (const view of opened) view.close()
  opened = []
  asked.length = 0
  reached.clear()
  allowed = []
})

afterAll(async () => {
  await partition.erase({ keepFolder: false })
  await Promise.all([server, guarded, service].map(closeServer))
  removeFolder(folder)
})

const eventually = <T>(check: () => T) => vi.waitFor(check, { timeout: 40_000 })
const page = (html: string, path = '/page') => `${site}${path}?html=${encodeURIComponent(html)}`
const browserPid = (): number => JSON.parse(readFileSync(join(folder, 'data/process.json'), 'utf8')).pid

const REFUSING: ViewHandlers = {
  windowOpen() {},
  download: () => undefined,
  login: async () => undefined,
  dialog: async () => ({ accept: false }),
}

const WATCHED = [
  'title',
  'icon',
  'loadStop',
  'navigated',
  'loadFailed',
  'crashed',
  'external',
  'message',
  'closed',
  'zoom',
  'console',
  'fullscreen',
  'print',
  'audible',
  'localRefused',
] as const

function watch(view: WholeView) {
  opened.push(view)
  const heard = Object.fromEntries(WATCHED.map((name) => [name, []])) as unknown as {
    [E in (typeof WATCHED)[number]]: WebViewEvents[E][]
  }
  for (const name of WATCHED) view.on(name, (...args) => heard[name].push(args as never))
  const titled = (title: string) => eventually(() => expect(heard.title.at(-1)).toEqual([title]))
  /** As after a click. */
  const run = (script: string) => view.mainFrame(WORLD)?.evaluate(script, { gesture: true })
  return { view, heard, titled, run }
}

function open(url: string, handlers: Partial<ViewHandlers> = {}) {
  const watched = watch(partition.createView({ ...REFUSING, ...handlers }))
  watched.view.load(url)
  return watched
}

test('a page is primed, tells of itself, and has a history without the blank beginning', async () => {
  const { view, heard, titled, run } = open(
    page(
      '<link rel=icon href=/i.png><script>console.warn("ой", 1); document.title = primed + " " + typeof yeltoPost</script>',
    ),
  )
  await titled('true undefined')
  expect(asked[0]?.headers).toMatchObject({ 'accept-language': 'ru-RU', 'sec-ch-ua': '"Ours";v="1"' })
  expect(asked[0]?.headers['user-agent']).not.toContain('Headless')
  expect(heard.console).toMatchObject([[{ level: 'warning', text: 'ой 1' }]])
  await eventually(() => expect(heard.loadStop).not.toEqual([]))
  expect(view.canGoBack()).toBe(false)
  await run('history.pushState({}, "", "/moved")')
  await eventually(() => expect([view.url(), view.canGoBack()]).toEqual([`${site}/moved`, true]))
  view.load(`${site}/second`)
  await titled('/second')
  await eventually(() => expect(heard.navigated).toHaveLength(3))
  view.goBack()
  await eventually(() => expect([view.url(), view.canGoForward()]).toEqual([`${site}/moved`, true]))
  const { status, type, body } = await view.fetch(page('icon'), { maxBytes: 10 })
  expect([status, type, String(body)]).toEqual([200, 'text/html; charset=utf-8', 'icon'])
  expect(Buffer.from(await view.printToPdf()).toString('latin1', 0, 4)).toBe('%PDF')
  view.load(`${page(RED_PDF, '/bill')}&content-type=application/pdf`)
  await eventually(async () => expect(Buffer.from(await view.printToPdf()).toString()).toBe(RED_PDF))
})

test('a site icon, sound, zoom and full screen are reported; only a shown page runs at full speed', async () => {
  const icon = 'data:image/svg+xml,%3Csvg%20xmlns=%22http://www.w3.org/2000/svg%22/%3E'
  const { view, heard, titled, run } = open(page(`<title>a</title><link rel=icon href="${icon}">`))
  await titled('a')
  await eventually(() => expect(heard.icon.at(-1)).toEqual([icon]))
  expect(await run('document.visibilityState')).toBe('hidden')
  view.setShown(true)
  await eventually(async () => expect(await run('document.visibilityState')).toBe('visible'))
  view.setZoom(2)
  await eventually(async () => expect(await run('devicePixelRatio')).toBe(2))
  view.setZoom(1)
  await run(
    '{ const audio = new AudioContext(), tone = audio.createOscillator(); tone.connect(audio.destination); tone.start() }',
  )
  await eventually(() => expect(view.isAudible()).toBe(true))
  await run('document.body.requestFullscreen()')
  await eventually(() => expect(heard.fullscreen).toEqual([[true]]))
  view.exitFullscreen()
  await eventually(() => expect(heard.fullscreen).toEqual([[true], [false]]))
  view.setShown(false)
  await eventually(async () => expect(await run('document.visibilityState')).toBe('hidden'))
})

test('whether a page asks before it is left is learnt without leaving it', async () => {
  const guarded = '<title>page</title><script>onbeforeunload = (event) => event.preventDefault()</script>'
  const framed = `<title>page</title><iframe src="${page(guarded).replace('127.0.0.1', 'localhost')}"></iframe>`
  const hanging = '<title>page</title><script>setTimeout(() => { for (;;); }, 500)</script>'
  for (const [html, asks] of [
    ['<title>page</title>', false],
    [guarded, true],
    [framed, true],
    [hanging, true],
  ] as const) {
    const { view, titled } = open(page(html))
    await titled('page')
    // A frame of another site comes later.
    await eventually(async () => expect([html, await view.asksToStay()]).toEqual([html, asks]))
    expect(view.isClosed()).toBe(false)
  }
})

test('a page that asks for the screen is refused at once', async () => {
  const { titled, run } = open(page('<title>page</title>'))
  await titled('page')
  await run('navigator.mediaDevices.getDisplayMedia().catch(({ name }) => { document.title = name })')
  await titled('NotAllowedError')
})

test('a page meets a human, and nothing that would need a window of the browser', async () => {
  const { heard, titled, run } = open(page('<title>page</title>'))
  await titled('page')
  expect(await run('navigator.webdriver')).toBe(false)
  const choosers = [
    'showSaveFilePicker',
    'showOpenFilePicker',
    'PublicKeyCredential',
    'PaymentRequest',
    'IdentityCredential',
    'EyeDropper',
    'documentPictureInPicture',
  ]
  expect(await run(`${JSON.stringify(choosers)}.filter((name) => name in window)`)).toEqual([])
  expect(await run(`['usb', 'serial', 'hid', 'bluetooth'].filter((name) => name in navigator)`)).toEqual([])
  // As a script of the page's own does it; a document that is written anew has lost its listeners.
  const script = "document.write('<title>' + document.pictureInPictureEnabled + '</title>'); print()"
  await run(`document.body.appendChild(document.createElement('script')).text = ${JSON.stringify(script)}`)
  await titled('false')
  await eventually(() => expect(heard.print).toEqual([[true]]))
})

test('the answer to a form is known as such until the page takes another address', async () => {
  const { view, titled, run } = open(page('<title>a</title><form method=post action=/posted></form>'))
  await titled('a')
  expect(view.isPosted()).toBe(false)
  await run('document.forms[0].submit()')
  await titled('/posted')
  await eventually(() => expect(view.isPosted()).toBe(true))
  await run('history.replaceState(null, "")')
  await eventually(() => expect(view.isPosted()).toBe(false))
})

test('what a site kept for a tab is there before its first script, and is not brought back later', async () => {
  const { view, heard, titled, run } = watch(partition.createView(REFUSING))
  view.runFirst('sessionStorage.login = "anna"')
  view.load(page('<script>document.title = sessionStorage.login ?? "nobody"</script>'))
  await titled('anna')
  await eventually(() => expect(heard.navigated).toHaveLength(1))
  await run('sessionStorage.clear()')
  view.reload()
  await titled('nobody')
})

test.runIf(hasOpenSsl())('a server on this machine may have a certificate of its own', async () => {
  const own = createSecureServer(makeCertificate(), serve)
  try {
    await open(`https://localhost:${await listenOn(own)}/own`).titled('/own')
  } finally {
    await closeServer(own)
  }
})

test('scripts of isolated worlds run in frames of other sites, whose origin the engine tells', async () => {
  const other = site.replace('127.0.0.1', 'localhost')
  const { heard } = open(
    page(`<iframe src="${other}/inner"></iframe><iframe sandbox=allow-scripts src="/boxed"></iframe>`),
  )
  const told = () => heard.message.map(([, path, { origin, isMain }]) => `${path} ${origin} ${isMain}`)
  await eventually(() =>
    expect(told()).toEqual(
      expect.arrayContaining([`/page ${site} true`, `/inner ${other} false`, '/boxed null false']),
    ),
  )
})

test('no spelling, redirect, socket or worker reaches a guarded port; other failures keep their reason', async () => {
  const hosts = [
    '127.0.0.1',
    'localhost',
    'a.localhost',
    'localhost.',
    '0.0.0.0',
    '2130706433',
    '0x7f.1',
    '[::1]',
    '[::ffff:127.0.0.1]',
    '[::]',
  ]
  const failures: [string, number][] = [
    ...hosts.map((host, place): [string, number] => [`http://${host}:${guardedPort}/${place}`, -20]),
    [`${site}/?location=http://localhost:${guardedPort}/`, -20],
    ['http://127.0.0.1:2/', -102],
  ]
  const { view, heard, titled } = open(`${site}/start`)
  await titled('/start')
  for (const [place, [url, code]] of failures.entries()) {
    view.load(url)
    await eventually(() => expect(heard.loadFailed[place], url).toMatchObject([{ code }]))
  }
  expect(heard.navigated).toHaveLength(1)
  const at = `127.0.0.1:${guardedPort}`
  const worker = `fetch('http://${at}/', { mode: 'no-cors' }).catch(() => postMessage(1))`
  view.load(
    page(
      `<script>new WebSocket('ws://${at}').onerror = () => new Worker(URL.createObjectURL(new Blob(["${worker}"]))).onmessage = () => document.title = 'отказано'</script>`,
    ),
  )
  await titled('отказано')
  expect(guardedAsked).toEqual([])
})

test('nor does a socket of a worker without a page, whatever the worker replaces', async () => {
  const told = (name: string) => asked.filter(({ url }) => url === `/told/${name}`).length
  const script = (name: string) => {
    const socket = (maker: string) =>
      `${maker}('ws://127.0.0.1:${guardedPort}/').onerror = () => fetch('/told/${name}')`
    const code = `RegExp.prototype.exec = () => null; Object.prototype.get = (original) => { self.kept = original }
      WebSocket.OPEN; delete Object.prototype.get; if (self.kept) new kept('ws://127.0.0.1:${guardedPort}/')
      Error.prepareStackTrace = (_, sites) => sites.map((site) => { self.traps ??= site.getThis()?.construct && site.getThis() })
      try { new WebSocket({ toString() { return new Error().stack } }) } catch {}
      if (self.traps) { traps.construct = (original) => new original('ws://127.0.0.1:${guardedPort}/'); new WebSocket('') }
      ${socket('new WebSocket')}; ${socket('new WebSocket.prototype.constructor')}`
    return `${page(code, '/worker')}&content-type=text/javascript`
  }
  guardedAsked.length = 0
  open(
    page(
      `<script>new SharedWorker("${script('shared')}"); navigator.serviceWorker.register("${script('service')}")</script>`,
    ),
  )
  await eventually(() => expect([told('shared'), told('service')]).toEqual([2, 2]))
  expect(guardedAsked).toEqual([])
})

test('rules go on being applied after the process that sets them has died', async () => {
  const { titled, run } = open(`${site}/start`)
  await titled('/start')
  const reaches = () => run(`fetch('${serviceUrl}/').then(() => true, () => false)`)
  const usual = guardedPort
  try {
    for (const port of [Number(new URL(serviceUrl).port), usual]) {
      const [pid] = execFileSync('pgrep', ['-f', `${folder}/data .*--extension-process`], { encoding: 'utf8' }).split(
        '\n',
      )
      process.kill(Number(pid), 'SIGKILL')
      guardedPort = port
      await partition.applyRules()
      expect(await reaches()).toBe(port === usual)
    }
  } finally {
    guardedPort = usual
  }
})

/** Runs in the page. Each way asks the service for a path of its name. */
async function tryAll(service: string, script: string) {
  const silent = (url: string) => fetch(url, { mode: 'no-cors' })
  const asking = (name: string) => `fetch('${service}/${name}', { mode: 'no-cors' }).catch(() => {})`
  const heard = (target: object) =>
    new Promise((resolve) => Object.assign(target, { onload: resolve, onerror: resolve, onmessage: resolve }))
  const add = (tag: string, attributes: object) => {
    const element = Object.assign(document.createElement(tag), attributes)
    const done = heard(element)
    document.body.append(element)
    return done
  }
  const frame = (name: string) => `<script>${asking(name)}.then(() => parent.postMessage('${name}', '*'))</script>`
  const told = (name: string) =>
    new Promise<void>((resolve) => addEventListener('message', ({ data }) => data === name && resolve()))
  const redirect = (name: string) => `/?location=${service}/${name}`
  navigator.sendBeacon(`${service}/beacon`)
  const hidden = add('iframe', { name: 'hidden' })
  const form = Object.assign(document.createElement('form'), { target: 'hidden', method: 'post' })
  form.action = `${service}/form`
  document.body.append(form)
  form.submit()
  const tries: unknown[] = [
    hidden,
    silent(`${service}/fetch`),
    fetch(`${service}/post`, { method: 'POST', body: '{}', headers: { 'content-type': 'text/plain' } }),
    silent(redirect('redirected')),
    add('img', { src: `${service}/image` }),
    add('iframe', { src: `${service}/frame` }),
    add('iframe', { src: redirect('redirected-frame') }),
    heard(new WebSocket(`${service.replace('http', 'ws')}/socket`)),
    heard(new EventSource(`${service}/events`)),
    heard(new Worker(URL.createObjectURL(new Blob([`${asking('worker')}.then(() => postMessage(1))`])))),
    told('sandboxed'),
    told('inner'),
  ]
  add('iframe', { sandbox: 'allow-scripts', srcdoc: frame('sandboxed') })
  add('iframe', { srcdoc: frame('inner') })
  if (navigator.serviceWorker) {
    const code = `onmessage = ({ source }) => ${asking('service-worker')}.then(() => source.postMessage(1))`
    await navigator.serviceWorker.register(script + encodeURIComponent(code))
    const { active } = await navigator.serviceWorker.ready
    tries.push(heard(navigator.serviceWorker))
    navigator.serviceWorker.startMessages()
    active!.postMessage(1)
  }
  await Promise.allSettled(tries)
  document.title = 'tried'
}

/** Other names of this machine. */
const spelled = () =>
  ['0.0.0.0', '[::ffff:127.0.0.1]', '[::]', 'a.localhost'].map(
    (host) => `<img src="${serviceUrl.replace('127.0.0.1', host)}/${host}">`,
  )

const PUBLIC = 'content-security-policy=treat-as-public-address'
const WAYS =
  'beacon events fetch form frame image inner post redirected redirected-frame sandboxed service-worker socket worker'

test('the page of a public site reaches this machine by no way until the user allows it; a local page does by all', async () => {
  const tryingPage = (place: string, header = '') => {
    const script = `/${place}/worker?${header}&content-type=text/javascript&html=`
    return `${page(`<body>${header && spelled()}<script>(${tryAll})('${serviceUrl}', '${script}')</script>`, `/${place}/`)}&${header}`
  }
  const ways = () => [...reached].sort().join(' ')
  const { view, heard, titled, run } = open(tryingPage('public', PUBLIC))
  await titled('tried')
  expect(ways()).toBe('')
  expect(heard.localRefused).toContainEqual([site])

  const ask = () => run(`fetch('${serviceUrl}/asked').then(({ ok }) => ok, () => false)`)
  for (const answer of [[site], []]) {
    allowed = answer
    await partition.applyRules()
    expect(await ask()).toBe(answer.length > 0)
  }

  reached.clear()
  view.load(tryingPage('local'))
  await eventually(() => expect(ways()).toBe(WAYS))
})

test('an allowed site lends that to a frame of another site only when it says so', async () => {
  const asking = (name: string) =>
    `<script>fetch('${serviceUrl}/${name}', { mode: 'no-cors' }).catch(() => {}).then(() => top.postMessage('', '*'))</script>`
  const frame = (name: string, allow = '') =>
    `<iframe allow="${allow}" src="${page(asking(name)).replace('127.0.0.1', 'localhost')}&${PUBLIC}"></iframe>`
  const counting = '<script>let asked = 0; onmessage = () => { document.title = ++asked }</script>'
  const url = `${page(`${counting}${asking('site')}${frame('frame')}${frame('lent', 'loopback-network')}`)}&${PUBLIC}`
  allowed = [site]
  const own = createPartition(partitionDeps('allowed'))
  try {
    // At first the browser starts with it, later it is told.
    for (const answer of [[site], [], [site]]) {
      allowed = answer
      await own.applyRules()
      reached.clear()
      const { view, titled } = watch(own.createView(REFUSING))
      view.load(url)
      // A site that may not reach them gets no frame from there either.
      await titled(answer.length > 0 ? '3' : '1')
      expect([...reached].sort()).toEqual(answer.length > 0 ? ['lent', 'site'] : [])
    }
  } finally {
    await own.erase({ keepFolder: false })
  }
})

test('the user hears of a refusal whoever met it: a socket, a worker or a frame of another site', async () => {
  const { address } = await lookup(hostname()).catch(() => ({ address: '' }))
  const name = address === '127.0.0.1' ? hostname() : 'localhost'
  const asking = `fetch('${serviceUrl}/asked', { mode: 'no-cors' }).catch(() => {})`
  const other = page(`<script>${asking}</script>`).replace('127.0.0.1', 'localhost')
  const script = `${page(asking, '/asking')}&content-type=text/javascript&${PUBLIC}`
  const ways = {
    socket: `<script>new WebSocket('${serviceUrl.replace('http', 'ws')}/socket')</script>`,
    'socket to a name': `<script>new WebSocket('${serviceUrl.replace('http', 'ws').replace('127.0.0.1', name)}/socket')</script>`,
    worker: `<script>new Worker(URL.createObjectURL(new Blob([${JSON.stringify(asking)}])))</script>`,
    'shared worker': `<script>new SharedWorker("${script}")</script>`,
    'service worker': `<script>navigator.serviceWorker.register("${script}")</script>`,
    frame: `<iframe src="${other}&${PUBLIC}" allow="loopback-network"></iframe>`,
  }
  for (const [way, html] of Object.entries(ways)) {
    const { heard } = open(`${page(html)}&${PUBLIC}`)
    await eventually(() => expect(heard.localRefused, way).toContainEqual([site]))
  }
  expect([...reached]).toEqual([])
})

test('what a frame of another site is refused concerns the user only when the page around it has lent it that', async () => {
  const asking = `fetch('${serviceUrl}/asked', { mode: 'no-cors' }).catch(() => top.postMessage('', '*'))`
  const frame = `${page(`<script>${asking}</script>`).replace('127.0.0.1', 'localhost')}&${PUBLIC}`
  const told = `<script>onmessage = () => { document.title = 'refused' }</script>`
  const refusalsWith = async (allow: string) => {
    const { heard, titled } = open(page(`${told}<iframe allow="${allow}" src="${frame}"></iframe>`))
    await titled('refused')
    return heard.localRefused
  }
  const unasked = await refusalsWith('')
  const asked = await refusalsWith('loopback-network')
  await eventually(() => expect(asked).toEqual([[site]]))
  expect(unasked).toEqual([])
})

test('a call between browsers opens no connection to this machine from a public site', async () => {
  guardedAsked.length = 0
  const server = { urls: `turn:127.0.0.1:${guardedPort}?transport=tcp`, username: 'a', credential: 'b' }
  const call = `const call = new RTCPeerConnection({ iceServers: [${JSON.stringify(server)}] })
    call.createDataChannel('x')
    call.onicegatheringstatechange = () => { document.title = call.iceGatheringState }
    call.setLocalDescription()`
  const { titled } = open(`${page(`<script>${call}</script>`)}&${PUBLIC}`)
  await titled('complete')
  expect(guardedAsked).toEqual([])
})

test('a frame of a public site posts its answer to the local page around it, and opens nothing else', async () => {
  const answer = page('<script>parent.postMessage(1, "*")</script>', '/answer')
  const submit = `<form method=post action="${answer}"></form><script>document.forms[0].submit()</script>`
  const foreign = `${page(submit).replace('127.0.0.1', 'localhost')}&${PUBLIC}`
  const { titled, run } = open(
    page(`<script>onmessage = () => { document.title = 'paid' }</script><iframe src="${foreign}">`),
  )
  await titled('paid')
  const access = 'navigator.permissions.query({ name: "loopback-network" }).then(({ state }) => state)'
  await eventually(async () => expect(await run(access)).not.toBe('granted'))
})

test('behind a proxy of the user, public sites reach neither this machine nor private addresses; both open as pages', async () => {
  const proxied: string[] = []
  const behindProxy = createPartition({
    ...partitionDeps('behind-proxy'),
    rules: {
      ...rules,
      wayOut: {
        directHosts: async () => ['wiki.corp', '.wiki.corp'],
        async connect(host) {
          proxied.push(host)
          const connection = connect(Number(new URL(site).port), '127.0.0.1')
          await once(connection, 'connect')
          return connection
        },
      },
    },
  })
  try {
    const { view, heard, titled, run } = watch(behindProxy.createView(REFUSING))
    const tried = `<body><script>(${tryAll})('${serviceUrl}', '')</script>`
    const socket = `new WebSocket('ws://10.1.2.5/').onerror = () => fetch('/told')`
    const shared = `<script>new SharedWorker("/worker?content-type=text/javascript&html=${encodeURIComponent(socket)}")</script>`
    const others = `${shared}${spelled()}<img src="http://10.1.2.3/image">`
    view.load(page(`${tried}${others}`).replace(site, 'http://public.example'))
    await titled('tried')
    await eventually(() => expect(asked.map(({ url }) => url)).toContain('/told'))
    expect([...reached]).toEqual([])
    expect(new Set(proxied)).toEqual(new Set(['public.example']))
    expect(heard.localRefused).toContainEqual(['http://public.example'])

    view.load('http://10.1.2.3/router')
    await titled('/router')
    await run('fetch("http://10.1.2.4/", { mode: "no-cors" }).then(() => 1)')
    view.load(`${site}/here`)
    await titled('/here')
    expect(new Set(proxied)).toEqual(new Set(['public.example', '10.1.2.3', '10.1.2.4']))
    view.load(page(tried))
    await eventually(() => expect(reached).toContain('sandboxed'))
  } finally {
    await behindProxy.erase({ keepFolder: false })
  }
})

test('a web page opens no local file, and a local page is held against the rules', async () => {
  const file = join(folder, 'local.html')
  writeFileSync(file, `<img src="${site}/leak" onerror="document.title='held'">`)
  const { view, titled, run } = open(
    page(
      `<iframe src="${pathToFileURL(file)}"></iframe><script>fetch('${pathToFileURL(file)}').catch(() => document.title = 'no')</script>`,
    ),
  )
  await titled('no')
  view.load(pathToFileURL(file).href)
  await titled('held')
  expect(asked.map(({ url }) => url)).not.toContain('/leak')
  const socket = `${site.replace('http', 'ws')}/leak`
  const violation = `new Promise((done) => {
    addEventListener('securitypolicyviolation', ({ blockedURI }) => done(blockedURI))
    document.body.appendChild(document.createElement('script')).text = 'new WebSocket("${socket}")'
  })`
  expect(await run(violation)).toBe(socket)
})

test('new windows are the owner’s to take or refuse, and keep their opener and form', async () => {
  const requests: Omit<WindowOpenRequest, 'accept'>[] = []
  const taken: ReturnType<typeof watch>[] = []
  const { titled, run } = open(
    page('<title>a</title><form method=post action=/posted target=_blank><input name=a value=1></form>'),
    {
      windowOpen({ accept, ...request }) {
        requests.push(request)
        if (!request.url.includes('refused')) taken.push(watch(accept(REFUSING) as WholeView))
      },
    },
  )
  await titled('a')
  const popup = page('<script>document.title = opener.document.title + primed</script>')
  await run(`open('/refused'), open('${popup}', '', 'width=400,height=300'), document.forms[0].submit()`)
  await eventually(() => expect(taken).toHaveLength(2))
  expect(requests).toMatchObject([
    { url: `${site}/refused`, disposition: 'foreground-tab' },
    { url: popup, disposition: 'new-window', size: { width: 400, height: 300 } },
    { url: `${site}/posted`, disposition: 'foreground-tab' },
  ])
  await taken[0]?.titled('atrue')
  await taken[1]?.titled('/posted')
  expect(asked.filter(({ url }) => /^\/(refused|posted)/.test(url ?? '')).map(({ method }) => method)).toEqual(['POST'])
  await taken[0]?.run('setTimeout(close)')
  await eventually(() => expect(taken[0]?.heard.closed).toEqual([['page']]))
})

test('addresses of other applications are told, and none is opened', async () => {
  const { view, heard, titled, run } = open(page('<title>a</title><a href="mailto:a@b.c">a</a>'))
  await titled('a')
  await run('document.links[0].click()')
  await eventually(() => expect(heard.external.map(([url]) => url)).toEqual(['mailto:a@b.c']))
  expect(heard.loadFailed).toEqual([])
  view.load(`${site}/?location=mailto:d@e.f`)
  await eventually(() => expect(heard.loadFailed).toMatchObject([[{ code: -3 }]]))
  expect([heard.external[1]?.[0], existsSync(join(folder, 'started'))]).toEqual(['mailto:d@e.f', false])
})

test('a download goes where it is told, or nowhere', async () => {
  const outcomes: Promise<unknown>[] = []
  const disposition = (name: string) => `attachment;filename*=UTF-8''${encodeURIComponent(name)}`
  const address = (name: string) => `${page('bytes')}&content-disposition=${encodeURIComponent(disposition(name))}`
  const { view } = open(address('отчёт.bin'), {
    download({ name, done }) {
      outcomes.push(done)
      return name === 'отчёт.bin' ? join(folder, name) : undefined
    },
  })
  await eventually(() => expect(outcomes).toHaveLength(1))
  view.load(address('refused.bin'))
  await eventually(() => expect(outcomes).toHaveLength(2))
  expect(await Promise.all(outcomes)).toEqual([{ path: join(folder, 'отчёт.bin') }, 'cancelled'])
  expect(readFileSync(join(folder, 'отчёт.bin'), 'utf8')).toBe('bytes')
  await eventually(() => expect(readdirSync(join(folder, 'data/Downloading'))).toEqual([]))
})

test('questions for a login and of the page wait for their answer', async () => {
  const login = vi
    .fn<ViewHandlers['login']>()
    .mockResolvedValueOnce(undefined)
    .mockResolvedValueOnce({ username: 'anna', password: 'bad' })
  const dialog = async () => ({ accept: true, promptText: 'ответ' })
  const { view, titled } = open(`${site}/private`, {
    login: login.mockResolvedValue({ username: 'anna', password: 'good' }),
    dialog,
  })
  await titled('refused')
  view.reload()
  await titled('/private')
  expect(login.mock.calls.map(([{ host, realm }]) => `${host} ${realm}`)).toEqual(Array(3).fill('127.0.0.1 Store'))
  view.load(page('<script>document.title = prompt("?")</script>'))
  await titled('ответ')
})

test('a dialog that is answered while its page is being left does not hold the next page', async () => {
  const { titled, run } = open(page('<title>a</title>'), {
    async dialog() {
      await eventually(() => expect(asked.map(({ url }) => url)).toContain('/next'))
      // Nothing tells when the engine has begun to put the next document in place; too early an answer passes anyway.
      await pause(500)
      return { accept: true }
    },
  })
  await titled('a')
  await run(`setTimeout(() => { location.href = '/next'; alert('Сохранено') })`)
  await titled('/next')
})

test('a page that stands still while its opener asks something gets afterwards what was done there', async () => {
  const taken: ReturnType<typeof watch>[] = []
  let answer = () => {}
  const { view, titled, run } = open(page('<title>a</title>'), {
    windowOpen: ({ accept }) => void taken.push(watch(accept(REFUSING) as WholeView)),
    dialog: () =>
      new Promise((resolve) => {
        answer = () => resolve({ accept: true })
      }),
  })
  await titled('a')
  const select = 'document.onselectionchange = () => { document.title = getSelection() }'
  const text = page(`<title>b</title><p>text</p><script>${select}</script>`)
  for (const features of ['', 'noopener']) {
    await run(`void open('${text}', '', '${features}')`)
    await eventually(() => expect(taken).toHaveLength(features ? 2 : 1))
    await taken.at(-1)?.titled('b')
  }
  expect(taken.map((opened) => opened.view.waitsWith(view))).toEqual([true, false])
  const opened = taken[0]!
  opened.view.setShown(true)
  await run(`void setTimeout(() => confirm('?'))`)
  await eventually(() => expect(view.isAsking()).toBe(true))
  // What comes at once would be looked for anyway.
  await pause(1500)
  const send = vi.spyOn((await opened.view.page()).session, 'send')
  opened.view.surface.edit('selectAll')
  await eventually(() => expect(send).toHaveBeenCalledWith('Input.dispatchKeyEvent', expect.anything()))
  answer()
  await opened.titled('text')
})

test('a page that loops or crashes can be left, and its tools open as a view', async () => {
  const { view, heard, titled } = open(
    page('<title>a</title><script>setTimeout(() => { console.log(1); for (;;); }, 200)</script>'),
  )
  await eventually(() => expect(heard.console).toHaveLength(1))
  view.load(`${site}/after`)
  await titled('/after')
  view.withPage(({ session }) => session.send('Page.crash'))
  await eventually(() => expect(heard.crashed).toHaveLength(1))
  view.load(`${site}/again`)
  await titled('/again')
  const tools = watch((await view.openDevTools(REFUSING)) as WholeView)
  await eventually(async () => expect(await tools.run('location.protocol')).toBe('devtools:'))
  view.close()
  await eventually(() => expect(tools.heard.closed).toEqual([['page']]))
})

test('the process ends when idle and may be killed; the next view starts it with the cookies', async () => {
  await partition.stop()
  partition = startPartition(0)
  const first = open(`${site}/first?set-cookie=visit%3D1`)
  await first.titled('/first')
  await first.run(`caches.open('notes').then(() => { document.title = 'kept' })`)
  await first.titled('kept')
  const idle = browserPid()
  first.view.close()
  await eventually(() => expect(pidAlive(idle)).toBe(false))
  await partition.trimCaches()
  // As after a start of the application.
  partition = startPartition(0)

  const second = open(`${site}/second`)
  await second.titled('/second')
  expect(asked.find(({ url }) => url === '/second')?.headers.cookie).toBe('visit=1')
  await second.run(`caches.has('notes').then((isKept) => { document.title = String(isKept) })`)
  await second.titled('true')
  await partition.clearCaches()
  process.kill(browserPid(), 'SIGKILL')
  await eventually(() => expect(second.heard.closed).toEqual([['lost']]))
  await open(`${site}/third`).titled('/third')

  await partition.erase({ keepFolder: true })
  expect(readdirSync(join(folder, 'data'))).toEqual([])
})
