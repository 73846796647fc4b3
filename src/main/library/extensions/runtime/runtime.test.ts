import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ExtensionInvocation, FromExtension } from '#bridge'
import {
  createMemoryDesktop,
  type SealedRules,
  type WebFrame,
  type WebHost,
  type WebSurfaceEvents,
  type WebView,
  type WebViewEvents,
} from '#desktop'
import { createEvents } from '#shared/base'
import type { ExtensionManifest } from '#shared/library/items'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { createExtensionRuntimes } from './index.ts'
import { surfaceBounds } from './surface.ts'

const MINUTE = 60_000

const manifest = {
  id: 'acme.calc',
  name: 'Счёт',
  main: 'lib/main file.js',
  pages: [
    { id: 'all', title: 'Всё', entry: 'all.html' },
    { id: 'side', title: 'Сбоку', entry: 'side.html', surface: 'panel' },
  ],
} as unknown as ExtensionManifest

/** A page whose scripts are played by the test. */
function createTestView() {
  const events = createEvents<WebViewEvents>('test')
  const keys = createEvents<WebSurfaceEvents>('test')
  const told: string[] = []
  let closed = false
  let hangs = false
  const frame: WebFrame = {
    isMain: true,
    origin: '',
    evaluate(script) {
      told.push(script)
      return hangs ? new Promise(() => {}) : Promise.resolve()
    },
  }
  const end = (by: WebViewEvents['closed'][0]) => {
    if (closed) return
    closed = true
    events.emit('closed', by)
  }
  const surface = { mount: vi.fn(), setBounds: vi.fn(), setVisible: vi.fn(), on: keys.on }
  return {
    surface,
    events,
    end,
    press: (key: string) => {
      const withhold = vi.fn()
      keys.emit('key', { type: 'down', key } as WebSurfaceEvents['key'][0], withhold)
      return withhold
    },
    hang() {
      hangs = true
    },
    say: (message: FromExtension, from = frame) =>
      events.emit('message', 'yelto-extension', JSON.stringify(message), from),
    /** The last command or tool that the page was asked to run. */
    invocation: () =>
      JSON.parse(told.findLast((script) => script.includes('invoke'))!.slice(5, -1)).invoke as ExtensionInvocation,
    answers: () => told.filter((script) => script.includes('"answer"')),
    on: events.on,
    mainFrame: () => frame,
    isClosed: () => closed,
    close: () => end('owner'),
    load() {
      events.emit('navigationStart', '')
      events.emit('navigated', { sameDocument: false })
      events.emit('loadStop')
    },
  }
}

function createCell() {
  const folder = mkdtempSync(join(tmpdir(), 'cell-'))
  onTestFinished(() => removeFolder(folder))
  const desktop = createMemoryDesktop()
  const views: ReturnType<typeof createTestView>[] = []
  const rules: SealedRules[] = []
  const looks: unknown[] = []
  const web = {
    sealedView(given: SealedRules) {
      rules.push(given)
      views.push(createTestView())
      return views.at(-1) as unknown as WebView
    },
    openWindow: (view: WebView, look) => {
      looks.push(look)
      const window = desktop.windows.create({ ...look, backgroundColor: '' })
      window.on('closed', view.close)
      return window
    },
  } as WebHost
  const rpc = vi.fn(async (): Promise<unknown> => 'ответ')
  const failed = vi.fn()
  const runtimes = createExtensionRuntimes({ desktop: { ...desktop, web: async () => web }, rpc })
  const runtime = runtimes.create({ manifest, folder, failed })
  return {
    folder,
    desktop,
    views,
    rules,
    looks,
    rpc,
    failed,
    runtime,
    async activated() {
      const started = runtime.activate()
      await vi.waitFor(() => expect(views).toHaveLength(1))
      views[0]!.say({ ready: true })
      await started
      return views[0]!
    },
  }
}

beforeEach(
  () =>
    void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'performance'] }),
)
afterEach(() => void vi.useRealTimers())

test('a module that does not get ready in time ends the extension for good', async () => {
  const { runtime, views, failed } = createCell()
  const started = expect(runtime.activate()).rejects.toThrow('Расширение не активировалось за 10 секунд')
  await vi.advanceTimersByTimeAsync(10_000)
  await started
  expect(views[0]?.isClosed()).toBe(true)
  await expect(runtime.activate()).rejects.toThrow('Расширение остановлено')
  expect(failed).not.toHaveBeenCalled()
})

test('a handler has a minute, in which the user’s time to think does not count', async () => {
  const { runtime, activated, failed } = createCell()
  const page = await activated()
  const first = runtime.invoke('command', 'a', 1)
  await vi.advanceTimersByTimeAsync(0)
  page.say({ requestId: page.invocation().requestId, value: 2 })
  expect(await first).toBe(2)

  const slow = expect(runtime.invoke('tool', 'b', 1)).rejects.toThrow('Время выполнения истекло')
  const other = expect(runtime.invoke('tool', 'c', 1)).rejects.toThrow('Расширение остановлено')
  await vi.advanceTimersByTimeAsync(MINUTE / 2)
  const answered = runtime.questionOpen()
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  answered()
  await vi.advanceTimersByTimeAsync(MINUTE / 2 - 1)
  expect(failed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  await Promise.all([slow, other])
  expect(failed).toHaveBeenCalledOnce()
})

test.each<[string, (page: ReturnType<typeof createTestView>) => void]>([
  ['crashes', (page) => page.events.emit('crashed')],
  ['hangs', (page) => page.hang()],
  ['loses its browser', (page) => page.end('lost')],
])('a page that %s ends its extension', async (_what, harm) => {
  const { runtime, views, activated, failed } = createCell()
  await activated()
  await runtime.openPage('all')
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  expect(failed).not.toHaveBeenCalled()
  harm(views[1]!)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(failed).toHaveBeenCalledOnce()
  expect(views.map(({ isClosed }) => isClosed())).toEqual([true, true])
})

test('five windows at a time, of declared pages', async () => {
  const { runtime, desktop, looks, activated } = createCell()
  await activated()
  await expect(runtime.openPage('other')).rejects.toThrow('Страница не объявлена')
  const opened = await Promise.allSettled(Array.from({ length: 6 }, () => runtime.openPage('all')))
  expect(opened.map(({ status }) => status)).toEqual([...Array(5).fill('fulfilled'), 'rejected'])
  expect(looks[0]).toMatchObject({ title: 'Счёт · Всё', keepsTitle: true, width: 1050, height: 760, inactive: true })
  desktop.windows.list()[0]?.close()
  await runtime.openPage('side')
  expect(runtime.hasWork()).toBe(true)
  runtime.dispose()
  expect(desktop.windows.list()).toEqual([])
})

test('a surface closes by Escape and with its workspace, and only hides otherwise', async () => {
  const { runtime, desktop, views, activated } = createCell()
  await activated()
  const window = desktop.windows.create({ title: '', width: 1400, height: 900, backgroundColor: '' })
  await expect(runtime.openSurface('side', '/a', 'tab', window)).rejects.toThrow('Поверхность не объявлена')
  const open = async () => {
    await runtime.openSurface('side', '/a', 'panel', window)
    return views.at(-1)!
  }
  const first = await open()
  expect(first.surface.setBounds).toHaveBeenLastCalledWith({ x: 980, y: 108, width: 420, height: 792 })
  runtime.setSurfaceVisible(false)
  runtime.selectWorkspace('/a')
  expect([first.surface.setVisible.mock.lastCall, first.isClosed()]).toEqual([[false], false])
  expect(first.press('a')).not.toHaveBeenCalled()
  expect(first.press('Escape')).toHaveBeenCalled()
  expect([first.isClosed(), runtime.hasWork()]).toEqual([true, false])
  const second = await open()
  runtime.selectWorkspace('/b')
  expect(second.isClosed()).toBe(true)
})

test.each([
  ['tab', 1400, { x: 240, y: 108, width: 1160, height: 792 }],
  ['panel', 600, { x: 240, y: 108, width: 360, height: 792 }],
  ['panel', 100, { x: 240, y: 108, width: 1, height: 792 }],
] as const)('a %s in a window of %i pixels', (kind, width, bounds) => {
  expect(surfaceBounds(kind, { width, height: 900 })).toEqual(bounds)
})

test('only a page’s own document may ask, sixteen times at once, and only the hidden page reports results', async () => {
  const { runtime, views, activated, rpc, failed } = createCell()
  const host = await activated()
  await runtime.openPage('all')
  const page = views[1]!
  page.say({ ask: 1, method: 'info', args: [] }, { ...page.mainFrame(), isMain: false })
  expect(rpc).not.toHaveBeenCalled()

  rpc.mockReturnValue(new Promise(() => {}))
  for (let ask = 1; ask <= 17; ask++) page.say({ ask, method: 'info', args: [] })
  // Everything else gets its turn between them.
  for (let turn = 0; turn < 2; turn++) await nextTurn()
  expect(rpc).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(rpc).toHaveBeenCalledTimes(16))
  expect(page.answers()).toEqual(['tell({"answer":17,"error":"Недопустимый запрос SDK"})'])
  expect(rpc.mock.lastCall).toMatchObject([{ id: 'acme.calc', runtime: false }, 'info', []])

  const result = expect(runtime.invoke('command', 'a', null)).rejects.toThrow('Ошибка результата расширения')
  await vi.advanceTimersByTimeAsync(0)
  const { requestId } = host.invocation()
  page.say({ requestId, value: 'подделка' })
  host.say({ requestId: 'чужой', value: 1 })
  host.say({ requestId, value: 'a'.repeat(2_000_001) })
  await result
  expect(failed).not.toHaveBeenCalled()
})

test('pages get the files of their package and nothing else', async () => {
  const { runtime, folder, rules, activated } = createCell()
  await activated()
  writeFileSync(join(folder, 'имя.svg'), '<svg/>')
  const get = async (path: string, method = 'GET') => {
    const { status, headers, body } = await rules[0]!.answer({ method, path })
    return [status, headers['Content-Type'], String(body)]
  }
  expect(await get(`/${encodeURIComponent('имя.svg')}`)).toEqual([200, 'image/svg+xml', '<svg/>'])
  expect((await get('/__host__.mjs'))[2]).toContain('"/lib/main%20file.js"')
  for (const path of ['/', '/none.js', '/..%2fa', '/%zz']) expect((await get(path))[0]).toBe(404)
  expect((await get('/__host__.html', 'POST'))[0]).toBe(403)
  runtime.dispose()
  expect((await get('/__host__.html'))[0]).toBe(403)
})
