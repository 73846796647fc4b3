import { beforeEach, expect, test, vi } from 'vitest'
import { decodeValue, encodeValue } from './codec.ts'
import type { MainFrame, PageFrame } from './frames.ts'
import { installBridge } from './main.ts'
import { bridgeTable } from './table/index.ts'
import type { Yelto } from './types.ts'

function load(answer?: unknown) {
  const sent: PageFrame[] = []
  let deliver = (_text: string, _beside: string[]) => {}
  let leave = () => {}
  installBridge({
    post: (text) => sent.push(decodeValue(text) as PageFrame),
    ask: () => {
      if (answer === undefined) throw new Error('no answer')
      return encodeValue(answer)
    },
    onFrame: (listener) => {
      deliver = listener
    },
    onLeave: (listener) => {
      leave = listener
    },
    pathOf: (file) => `/home/${file.name}`,
    values: { platform: 'linux', windowsBuild: 0 },
  })
  return {
    yelto: yelto as Required<Yelto>,
    sent,
    leave: () => leave(),
    receive(...frames: MainFrame[]) {
      for (const frame of frames) {
        const beside: string[] = []
        deliver(encodeValue(frame, beside), beside)
      }
    },
  }
}

let page: ReturnType<typeof load>
beforeEach(() => {
  page = load()
})

test('the object has every member of the table', () => {
  const { yelto } = page
  expect(Object.keys(yelto)).toEqual(Object.keys(bridgeTable))
  expect(yelto.platform).toBe('linux')
  expect(yelto.pathForFile({ name: 'a.txt' } as File)).toBe('/home/a.txt')
})

test('the scale is known before the page runs, or null', () => {
  const scale = { on: true, scale: 0.5, dsf: 2 }
  expect(load(scale).yelto.uiScaleInitial).toEqual(scale)
  expect(page.yelto.uiScaleInitial).toBeNull()
})

test('answers find their requests in any order, and failures keep their text', async () => {
  const has = page.yelto.ptyHas('p1')
  const buffer = page.yelto.ptyBuffer('p1')
  expect(page.sent).toEqual([
    ['r', 1, 'pty:has', ['p1']],
    ['r', 2, 'pty:buffer', ['p1']],
  ])
  page.receive(['a', 2, false, 'панель закрыта'], ['a', 1, true, true])
  await expect(has).resolves.toBe(true)
  await expect(buffer).rejects.toThrow('панель закрыта')
})

test('who has asked gets his answer before the events that came after it', async () => {
  const heard: string[] = []
  page.yelto.onNotifyGoto((paneId) => heard.push(paneId))
  const asked = page.yelto.ptyBuffer('p1').then((buffer) => heard.push(buffer))
  page.receive(['e', 'notify:goto', ['before']], ['a', 1, true, 'answer'], ['e', 'notify:goto', ['after']])
  await asked
  await vi.waitFor(() => expect(heard).toEqual(['before', 'answer', 'after']))
})

test('a page that goes has heard all that came before', () => {
  const heard = vi.fn()
  page.yelto.onNotifyGoto(heard)
  for (const paneId of ['p1', 'p2']) void page.yelto.ptyHas(paneId)
  page.receive(['a', 1, true, true], ['e', 'notify:goto', ['first']])
  page.receive(['a', 2, true, true], ['e', 'notify:goto', ['last']])
  page.leave()
  expect(heard.mock.calls).toEqual([['first'], ['last']])
})

test.each<[keyof Yelto, unknown[], unknown[]]>([
  ['ptyResize', ['p1', 80, 24], [{ paneId: 'p1', cols: 80, rows: 24 }]],
  ['sessionList', ['/src'], ['/src', false, {}]],
  ['imageRead', ['/a.png', null], ['/a.png', 0]],
  ['netTestProxy', ['x'], ['x', true]],
  ['netTestProxy', ['x', null], ['x', null]],
  ['hostingSnapshot', ['yes'], [false]],
  ['hostingEnv', ['s', 'app'], ['s', 'app', null]],
  ['browserDismissPrompt', ['p1', 7, 1], ['p1', 7, false]],
  ['browserPickClear', ['p1', ''], [{ paneId: 'p1' }]],
  ['browserStopFind', ['p1'], [{ paneId: 'p1', keep: true }]],
  ['browserFind', ['p1', 'x', { forward: false }], [{ paneId: 'p1', text: 'x', forward: false }]],
  ['browserAttach', ['p1'], [{ paneId: 'p1' }]],
  ['shotHotkeys', [], []],
  ['shotHotkeys', [[]], [{ accels: [] }]],
  ['accountPortal', [{ type: 'click' }], []],
])('%s(%j) sends %j', (key, given, sent) => {
  const call = page.yelto[key] as (...args: unknown[]) => unknown
  call(...given)
  expect(page.sent[0]?.[3]).toEqual(sent)
})

test('each subscription has its own end, and one that fails does not silence the others', () => {
  const report = vi.fn()
  vi.stubGlobal('reportError', report)
  const heard = vi.fn()
  page.yelto.onPaneSleep(() => {
    throw new Error('broken view')
  })
  const end = page.yelto.onPaneSleep(heard)
  page.yelto.onPaneSleep(heard)
  page.receive(['e', 'pane:sleep', ['p1']])
  expect(heard).toHaveBeenCalledTimes(2)
  expect(report).toHaveBeenCalledOnce()
  end()
  end()
  page.receive(['e', 'pane:sleep', ['p2']])
  expect(heard).toHaveBeenCalledTimes(3)
  vi.unstubAllGlobals()
})

test('callbacks get as many values as their event has', () => {
  const changed = vi.fn()
  const frame = vi.fn()
  page.yelto.onSoundsChanged(changed)
  page.yelto.onPhoneFrame(frame)
  page.receive(['e', 'sounds:changed', [null]], ['e', 'phone:frame', [['key', new Uint8Array([1])]]])
  expect(changed).toHaveBeenCalledWith()
  expect(frame).toHaveBeenCalledWith('key', new Uint8Array([1]))
})

test('the main process learns once whether the page follows the activity of panes', () => {
  const ends = [page.yelto.onPtyActivity(() => {}), page.yelto.onPtyActivity(() => {})]
  expect(page.sent).toEqual([['m', 0, 'pty:activity:watch', [true]]])
  for (const end of ends) end()
  expect(page.sent.slice(1)).toEqual([['m', 0, 'pty:activity:watch', [false]]])
})

test('a card that comes before the script of its window waits for it, once; other events do not', () => {
  page.receive(['e', 'notify:add', [{ id: '1' }]], ['e', 'notify:add', [{ id: '2' }]], ['e', 'notify:goto', ['p1']])
  const heard: unknown[] = []
  page.yelto.onNotifyGoto((paneId) => heard.push(paneId))
  page.yelto.onNotifyAdd(({ id }) => heard.push(id))
  page.yelto.onNotifyAdd(({ id }) => heard.push(id))
  expect(heard).toEqual(['1', '2'])
})
