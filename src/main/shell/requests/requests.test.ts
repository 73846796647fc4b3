import { beforeEach, expect, test, vi } from 'vitest'
import { bridgeTable, decodeValue, encodeValue, installBridge, type PageFrame, type Yelto } from '#bridge'
import type { AppPage } from '#desktop'
import type { Services } from '../services.ts'
import { flagOn, idOrNothing, numberOr, oneOf, onlyTexts, path, shortText, text, wholeNumber } from './arguments.ts'
import { appRequests, createRequestTable } from './index.ts'

const window = {
  full: false,
  isDestroyed: () => false,
  isFullScreen: () => window.full,
  setFullScreen: (on: boolean) => {
    window.full = on
  },
}
const page = { window } as unknown as AppPage

const broadcast = vi.fn()
const ptyInput = vi.fn()
const services = {
  version: '1.2.3',
  pages: { broadcast },
  state: {
    onStateSaveResult: () => {},
    saveState: (state: unknown) => state !== null,
    flush: () => Promise.reject(new Error('Место на диске кончилось')),
  },
  clipboard: { readText: async () => 'abc', readImage: async () => new Uint8Array([1]) },
  panes: { ptyInput },
} as unknown as Services

/** A page and the main process with nothing between them but the texts that they exchange. */
function connect(): Required<Yelto> {
  const table = createRequestTable()
  table.serve(appRequests(services))
  let deliver = (_text: string, _beside: string[]) => {}
  installBridge({
    async post(sent) {
      const [kind, id, channel, args] = decodeValue(sent) as PageFrame
      if (kind === 'm') return table.message(page, channel, args)
      const answer = await table.request(page, channel, args).then(
        (value) => ['a', id, true, value],
        (error: Error) => ['a', id, false, error.message],
      )
      const beside: string[] = []
      deliver(encodeValue(answer, beside), beside)
    },
    ask: () => encodeValue(null),
    onFrame: (listener) => {
      deliver = listener
    },
    pathOf: () => '',
    values: { platform: 'linux', windowsBuild: 0, channels: table.channels() },
  })
  return yelto as Required<Yelto>
}

let remote: Required<Yelto>
beforeEach(() => {
  vi.clearAllMocks()
  remote = connect()
})

test('the page has exactly the members that are served, and nothing is served without a member', () => {
  const table = createRequestTable()
  table.serve(appRequests(services))
  const served = new Set(table.channels())
  for (const [key, member] of Object.entries(bridgeTable)) {
    if (member.kind === 'request' || member.kind === 'message') {
      expect([key, key in remote]).toEqual([key, served.has(member.channel)])
    }
    if ('channel' in member && member.kind !== 'event') served.delete(member.channel)
    if ('watch' in member && member.watch) served.delete(member.watch)
  }
  expect([...served]).toEqual([])
})

test('answers and failures of the services reach the page', async () => {
  await expect(remote.appVersion()).resolves.toBe('1.2.3')
  await expect(remote.retryStateSave()).rejects.toThrow('Место на диске кончилось')
})

test('an accepted state goes to the other windows, a refused one nowhere', () => {
  const state = { version: 1, workspaces: [] }
  remote.saveState(state as never)
  expect(broadcast).toHaveBeenCalledExactlyOnceWith('state:changed', state, page)
  remote.saveState(null as never)
  expect(broadcast).toHaveBeenCalledOnce()
})

test('only true turns full screen on', async () => {
  await expect(remote.setFullscreen('yes' as never)).resolves.toBe(false)
  await expect(remote.toggleFullscreen()).resolves.toBe(true)
  expect(window.full).toBe(true)
})

test('a picture beside text on the clipboard is left alone', async () => {
  await expect(remote.clipboardReadImage()).resolves.toBeNull()
})

test('typed text reaches the terminals, and a message that fails leaves the next one alone', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  ptyInput.mockImplementationOnce(() => {
    throw new Error('нет процесса')
  })
  remote.ptyInput('p1', 'l')
  remote.ptyInput('p1', 's')
  expect(ptyInput).toHaveBeenLastCalledWith({ paneId: 'p1', data: 's' })
})

test('arguments of another kind take their form’s default', () => {
  expect([text(null), text(0), text('a')]).toEqual(['', '0', 'a'])
  expect([idOrNothing(''), idOrNothing(5), idOrNothing('x')]).toEqual([undefined, undefined, 'x'])
  expect([shortText(5), shortText('abc', 2)]).toEqual([undefined, 'ab'])
  expect([numberOr('x', 30), numberOr(0, 30), numberOr('7', 30)]).toEqual([30, 30, 7])
  expect([wholeNumber(-3), wholeNumber('2.9'), wholeNumber({})]).toEqual([0, 2, 0])
  expect([flagOn(undefined), flagOn(0), flagOn(false)]).toEqual([true, true, false])
  expect([oneOf('b', ['a', 'b'], 'a'), oneOf('c', ['a', 'b'], undefined)]).toEqual(['b', undefined])
  expect(onlyTexts(['a', 1, null, 'b'])).toEqual(['a', 'b'])
  expect(() => path(' ', 'root')).toThrow('root: пустой путь')
})
