import { expect, test, vi } from 'vitest'
import { withForms } from '#bridge'
import type { PtyBackend } from './backend.ts'
import { createTestTerminals, TestPage } from './testing.ts'

function start(quitting = false) {
  const backend = {
    has: vi.fn(() => true),
    ack: vi.fn(),
    resetFlow: vi.fn(),
    write: vi.fn(),
    kill: vi.fn(),
    sendText: (paneId: string) => paneId === 't1',
    getBuffer: () => 'buffer',
  }
  const pages = [new TestPage(), new TestPage()] as const
  const terminals = createTestTerminals([...pages], { quitting: () => quitting })
  terminals.takeBackend(backend as unknown as PtyBackend)
  const print = (data: string, seq?: number) => terminals.emitPty('pty:data', { paneId: 't1', data, seq })
  return { ...terminals, backend, pages, print }
}

test('output goes to the pages that watch; what nobody watches is acknowledged at once', () => {
  const { pages, requests, backend, print } = start()
  const [first, second] = pages
  print('a', 1)
  print('note')
  expect(backend.ack.mock.calls).toEqual([['t1', 1]])
  requests['pty:watch']('t1', first.page)
  requests['pty:watch']('t1', second.page)
  print('b', 2)
  second.emit('destroyed')
  print('c', 3)
  expect(first.payloads('pty:data')).toHaveLength(2)
  expect(second.payloads('pty:data')).toHaveLength(1)
  expect(backend.ack).toHaveBeenCalledTimes(1)
  first.emit('navigated', { sameDocument: true })
  expect(backend.resetFlow).not.toHaveBeenCalled()
  first.emit('navigated', { sameDocument: false })
  expect(backend.resetFlow).toHaveBeenCalledWith('t1')
  print('d', 4)
  expect(backend.ack).toHaveBeenLastCalledWith('t1', 4)
})

test('a pane that prints is announced at most twice a second', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  const { pages, requests, print } = start()
  requests['pty:activity:watch'](true, pages[0].page)
  requests['pty:activity:watch'](false, pages[1].page)
  for (const wait of [0, 200, 300, 1]) {
    vi.advanceTimersByTime(wait)
    print('.')
  }
  vi.useRealTimers()
  expect(pages[0].payloads('pty:activity')).toHaveLength(2)
  expect(pages[1].payloads('pty:activity')).toHaveLength(0)
})

test.each([
  { keys: 'a letter', data: 'a', touched: true, human: true },
  { keys: 'Enter', data: '\r', touched: true, human: true },
  { keys: 'an arrow key', data: '\x1b[A', touched: false, human: true },
  { keys: 'a paste', data: '\x1b[200~a\nb\x1b[201~', touched: true, human: true },
  { keys: 'a mouse report', data: '\x1b[<0;10;5M\x1b[<0;10;5m', touched: false, human: false },
  { keys: 'an old mouse report', data: '\x1b[M !!', touched: false, human: false },
  { keys: 'a focus report', data: '\x1b[I', touched: false, human: false },
])('$keys reaches the program and those whom it concerns', ({ data, touched, human }) => {
  const { requests, backend, on } = start()
  const input = vi.fn()
  on('input', input)
  requests['pty:input']({ paneId: 't1', data, binary: false })
  expect(backend.write).toHaveBeenCalledWith('t1', data)
  expect(input.mock.calls).toEqual(human ? [['t1', data, touched]] : [])
})

test('arrows that somebody else presses come in the form for which the program has asked', () => {
  const { requests, backend, print, write } = start()
  const written = (data: string) => {
    write('t1', data)
    requests['pty:input']({ paneId: 't1', data, binary: false })
    return backend.write.mock.calls.splice(0).map(([, sent]: unknown[]) => sent)
  }
  const keys = '\x1b[B\x1b[D\x1b[1;3A\x7f'
  expect(written(keys)).toEqual([keys, keys])
  print('\x1b[?1h')
  const asked = '\x1bOB\x1bOD\x1b[1;3A\x7f'
  expect(written(keys)).toEqual([asked, asked])
  print('\x1b[?1l')
  expect(written(keys)).toEqual([keys, keys])
})

test('a key by which the user sends is heard as an Enter, and reaches the program as it is', () => {
  const { requests, backend, hearKeys, on } = start()
  const input = vi.fn()
  on('input', input)
  hearKeys((paneId, keys) => (paneId === 't1' && keys === '\x1b\r' ? '\r' : keys))
  requests['pty:input']({ paneId: 't1', data: '\x1b\r', binary: false })
  expect([input.mock.calls, backend.write.mock.calls]).toEqual([[['t1', '\r', true]], [['t1', '\x1b\r']]])
})

test('keys wait in order while the application types, unless they are to stop the program', () => {
  const { requests, backend, holdKeys, on } = start()
  const heard: string[] = []
  on('input', (_paneId, data) => heard.push(data))
  const type = (...keys: string[]) => {
    for (const data of keys) requests['pty:input']({ paneId: 't1', data, binary: false })
  }
  const written = () => backend.write.mock.calls.map(([, data]: unknown[]) => data)
  const first = holdKeys('t1', () => false)
  type('a', '\x1b[I', 'b')
  expect([heard, written()]).toEqual([[], ['\x1b[I']])
  void first()
  expect([heard, written()]).toEqual([
    ['a', 'b'],
    ['\x1b[I', 'a', 'b'],
  ])
  const second = holdKeys('t1', () => false)
  type('c', '\x03', 'd')
  void second()
  expect(heard).toEqual(['a', 'b', 'c', '\x03', 'd'])
})

test('an Enter that has waited comes apart from the other keys, and answers no question', async () => {
  vi.useFakeTimers()
  const { requests, backend, holdKeys } = start()
  const type = (...keys: string[]) => {
    for (const data of keys) requests['pty:input']({ paneId: 't1', data, binary: false })
  }
  const written = () => backend.write.mock.calls.splice(0).map(([, data]: unknown[]) => data)
  let isAsked = false
  const hold = () => holdKeys('t1', () => isAsked)

  const first = hold()
  type('д', 'а', '\r', 'и')
  void first()
  type('!')
  expect(written()).toEqual(['д', 'а'])
  await vi.advanceTimersByTimeAsync(450)
  expect(written()).toEqual(['\r'])
  await vi.advanceTimersByTimeAsync(450)
  expect(written()).toEqual(['и', '!'])

  const second = hold()
  type('д', 'а', '\r')
  void second()
  isAsked = true
  await vi.advanceTimersByTimeAsync(450)
  type('1')
  expect(written()).toEqual(['д', 'а', '1'])

  const third = hold()
  type('нет')
  void third()
  expect(written()).toEqual([])

  // He refuses what he is asked: his earlier Enter would have allowed it.
  hold()
  type('д', 'а', '\r', '\x1b')
  expect(written()).toEqual(['\x1b'])
  vi.useRealTimers()
})

test('only an Enter that reached a program counts as submitted', () => {
  const { sendText, on } = start()
  const submitted = vi.fn()
  on('submitted', submitted)
  expect([sendText('t1', 'draft', false), sendText('none', 'text', true)]).toEqual([true, false])
  expect(submitted).not.toHaveBeenCalled()
  sendText('t1', 'text', true)
  expect(submitted.mock.calls).toEqual([['t1', 'text']])
})

test('input that is marked as binary reaches the program as one byte for each character', () => {
  const { requests, backend } = start()
  requests['pty:input']({ paneId: 't1', data: '\x1b[M \xc8!', binary: true })
  expect(backend.write).toHaveBeenCalledWith('t1', Buffer.from([27, 91, 77, 32, 200, 33]))
})

const ENDED = ['exited', 'pages', 'released']

test.each([
  { name: 'a program that ended', heard: ENDED },
  { name: 'a suspended pane', inPlace: false, heard: ['suspended'] },
  { name: 'a pane that was suspended in its window', inPlace: true, watched: true, heard: ['suspended'] },
  { name: 'a suspended pane to which a window came back', inPlace: false, watched: true, heard: ENDED },
  { name: 'a suspended pane that is restarted meanwhile', inPlace: true, watched: true, killed: true, heard: ENDED },
  { name: 'the end of the application', quitting: true, heard: [] },
])('the exit of $name', ({ inPlace, watched, killed, quitting, heard }) => {
  const { emitPty, pages, on, suspend, kill, requests } = start(quitting)
  const order: string[] = []
  for (const event of ['exited', 'suspended', 'released'] as const) on(event, () => order.push(event))
  pages[0].onEvent = () => order.push('pages')
  if (inPlace !== undefined) suspend('t1', inPlace)
  if (watched) requests['pty:watch']('t1', pages[0].page)
  if (killed) kill('t1')
  emitPty('pty:exit', { paneId: 't1', exitCode: 0 })
  expect(order).toEqual(heard)
})

test.each<[string, (terminals: ReturnType<typeof start>) => unknown]>([
  ['killed', ({ requests }) => requests['pty:kill']({ paneId: 't1' })],
  ['put to sleep', ({ suspend }) => suspend('t1', false)],
  ['ended with the application', ({ quit }) => quit.first.forEach(({ run }) => void run())],
])('a program that is %s is announced before, with what it shows', (_, end) => {
  const terminals = start()
  const { on, backend, print } = terminals
  print('waits')
  const ending = vi.fn(() => expect(backend.kill).not.toHaveBeenCalled())
  on('ending', ending)
  end(terminals)
  expect(ending.mock.calls).toEqual([['t1']])
  backend.has.mockReturnValue(false)
  end(terminals)
  expect(ending).toHaveBeenCalledTimes(1)
})

test.each([
  { name: 'when its program has ended', removedFirst: false, heard: ['suspended', ...ENDED] },
  { name: 'while its program ends', removedFirst: true, heard: ENDED },
])('a suspended pane that is removed $name lets go of all that was held for it', ({ removedFirst, heard }) => {
  const { emitPty, pages, on, suspend, requests, backend } = start()
  const order: string[] = []
  for (const event of ['exited', 'suspended', 'released'] as const) on(event, () => order.push(event))
  pages[0].onEvent = () => order.push('pages')
  const remove = () => requests['scrollback:delete']('t1')
  suspend('t1', true)
  if (removedFirst) remove()
  emitPty('pty:exit', { paneId: 't1', exitCode: 0 })
  backend.has.mockReturnValue(false)
  remove()
  remove()
  expect(order).toEqual(heard)
})

test('what comes late for a removed pane begins nothing anew, and then nothing of it is kept', () => {
  vi.useFakeTimers()
  const { emitPty, notePane, on, requests, backend, mirror, print } = start()
  const gone = vi.fn()
  on('gone', gone)
  print('$ ')
  requests['scrollback:delete']('t1')
  requests['scrollback:delete']('t1')
  requests['pty:resize']({ paneId: 't1', cols: 90, rows: 20 })
  notePane('t1', 'late')
  print('its last words')
  expect(mirror.all()).toEqual([])
  vi.advanceTimersByTime(100_000)
  expect(gone).not.toHaveBeenCalled()
  emitPty('pty:exit', { paneId: 't1', exitCode: 0 })
  backend.has.mockReturnValue(false)
  vi.advanceTimersByTime(100_000)
  vi.useRealTimers()
  expect(gone.mock.calls).toEqual([['t1']])
})

test('what the application tells in a pane is not lost below a program that has the whole screen', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const { notePane, emitPty, requests, pages, print, backend } = start()
  const [page] = pages
  const told = () => requests['pane:notes']('t1')
  print('$ ')
  notePane('t1', 'read long ago')
  vi.advanceTimersByTime(100_000)
  notePane('t1', 'Беседы больше нет')
  expect([told(), page.payloads('pty:data').length]).toEqual([[], 2])
  print('\x1b[?1049hClaude')
  expect(told()).toEqual(['Беседы больше нет'])
  // There it would stand in the middle of the program's picture.
  for (const _ of ['', 'once more']) notePane('t1', 'Не продолжено')
  expect(page.payloads('pty:data')).toHaveLength(2)
  expect(page.payloads('pane:notesChanged').at(-1)).toEqual({
    paneId: 't1',
    notes: ['Беседы больше нет', 'Не продолжено'],
  })
  requests['pane:notesRead']('t1')
  expect(told()).toEqual([])
  // The next launch tells the same.
  print('\x1b[?1049l')
  notePane('t1', 'Беседы больше нет')
  print('\x1b[?1049hClaude')
  expect(told()).toEqual([])

  notePane('t1', 'Старое')
  vi.advanceTimersByTime(20_000)
  notePane('t1', 'Агент перезапускается')
  backend.has.mockReturnValue(false)
  emitPty('pty:exit', { paneId: 't1', exitCode: 0 })
  expect(told()).toEqual([])
  backend.has.mockReturnValue(true)
  print('\x1b[?1049hClaude')
  expect(told()).toEqual(['Агент перезапускается'])
  vi.useRealTimers()
})

test('what the application tells in a pane spoils no input box below the older output', () => {
  const { notePane, requests, pages, print } = start()
  const [page] = pages
  const lines = () => page.payloads('pty:data').length
  // Windows asks for the focus before any program does.
  print('\x1b[?9001h\x1b[?1004hPS C:\\> ')
  notePane('t1', 'Агент идёт в сеть напрямую')
  print('\x1b[?2004h\x1b[?1004h❯ ')
  notePane('t1', 'Нет VPN')
  // What was told before the program's start still stands above it.
  expect([requests['pane:notes']('t1'), lines()]).toEqual([['Нет VPN'], 1])
  print('\x1b[?2004lPS C:\\> ')
  notePane('t1', 'Вход сохранён')
  expect(lines()).toBe(2)
})

test('a snapshot names the last batch it holds, and the modes of the program', async () => {
  const { requests, backend, print } = start()
  print('\x1b[?1049h\x1b[?1003h\x1b[?2004hscreen', 5000)
  const snapshot = await requests['pty:snapshot']('t1')
  expect(snapshot).toMatchObject({ seq: 5000, cols: 120, rows: 30 })
  expect(snapshot?.data).toMatch(/^\x1b\]7787;size=120x30\x07[\s\S]*screen[\s\S]*\x1b\[\?1003h\x1b\[\?2004h$/)
  expect(requests['pty:buffer']('t1')).toBe('\x1b[?1049h\x1b[H\x1b[?1003h\x1b[?2004hbuffer')
  backend.has.mockReturnValue(false)
  expect(await requests['pty:snapshot']('t1')).toBeNull()
})

test('malformed messages are dropped', () => {
  const { requests, backend, pages, mirror } = start()
  const channels = ['pty:input', 'pty:resize', 'pty:kill', 'pty:ack', 'pty:spawn'] as const
  for (const message of [
    undefined,
    null,
    'text',
    {},
    { paneId: 7, data: 'a' },
    { paneId: '../t1', data: 'a', seq: 1 },
  ]) {
    for (const channel of channels) withForms(channel, requests[channel])([message], pages[0].page)
  }
  withForms('pty:input', requests['pty:input'])([{ paneId: 't1', data: 7 }], pages[0].page)
  expect(backend.write).not.toHaveBeenCalled()
  expect(backend.ack).not.toHaveBeenCalled()
  expect(mirror.all()).toEqual([])
})

test('how a program ended by itself is known to every page, until another one starts or the pane is closed', () => {
  const { emitPty, requests, output, kill, backend } = start()
  const endOf = () => requests['pty:end']('t1')
  const exit = () => emitPty('pty:exit', { paneId: 't1', exitCode: 3 })
  exit()
  expect(endOf()).toEqual({ exitCode: 3 })
  output.noteLaunch('t1', { agent: 'shell' })
  expect(endOf()).toBeNull()
  exit()
  backend.has.mockReturnValue(false)
  kill('t1')
  expect(endOf()).toBeNull()
  backend.has.mockReturnValue(true)
  kill('t1')
  exit()
  expect(endOf()).toBeNull()
})
