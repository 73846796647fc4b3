// @vitest-environment happy-dom

import type { Terminal } from '@xterm/xterm'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { Yelto } from '#bridge'
import { fakeBridge } from '#bridge/testing'
import type { StartStage } from '#shared/programs/harness'
import type { PtyExitEvent, PtySnapshot } from '#shared/programs/terminals'
import { lastingText } from '#shared/window/state'

// The page subscribes once to both events when its first terminal opens.
const main = fakeBridge()

const { openTestPane } = await import('./testing.ts')
const { takeKeys } = await import('./keyboard.ts')
const { attachments, inputDrops, inputSelectors, respawnPane, wakeSleepingPane } = await import('./registries.ts')
const { keepDraft, shareLeftInput, unsentText } = await import('./sleep.ts')
const { typeIntoPane } = await import('./type-into-pane.ts')
const { shareValues } = await import('#pages/kit/system')
const { useChromeStore } = await import('#pages/model/modes')
const { isPaneRuntimeStale, usePaneRuntimeStore } = await import('#pages/model/pane-runtime')
const { useAgentStatusStore } = await import('#pages/model/statuses')
const { useStore } = await import('#pages/model/workspaces')
type PaneFixture = import('./testing.ts').PaneFixture

let closing: (() => void)[] = []

/** Lets timers, frames, parsing and requests go on for a while. */
const pass = (ms = 500) => vi.advanceTimersByTimeAsync(ms)

async function open(fixture?: PaneFixture) {
  const pane = openTestPane(fixture)
  closing.push(pane.terminal.close)
  await pass()
  return pane
}

const print = async (data: string, seq?: number) => {
  main.emit('onPtyData', { paneId: 'p1', data, seq })
  await pass(20)
}
const exit = async (exitCode: number, more: Partial<PtyExitEvent> = {}) => {
  main.emit('onPtyExit', { paneId: 'p1', exitCode, ...more })
  await pass(20)
}

beforeEach(() => {
  vi.useFakeTimers()
  usePaneRuntimeStore.setState({ runtime: {}, exited: {}, asleep: {} })
  useAgentStatusStore.setState({ statuses: {} })
})
afterEach(() => {
  // What was typed into a pane that is no more is forgotten with its view.
  useStore.setState({ workspaces: [] })
  for (const close of closing) close()
  closing = []
  vi.useRealTimers()
})

const LIVE: PtySnapshot = { data: '\x1b]7787;size=60x10\x07kept\r\n', cols: 60, rows: 10, seq: 100 }
const live = (snapshot: Partial<PtySnapshot> | null = {}) => ({
  ptyHas: vi.fn(async () => true),
  ptySnapshot: vi.fn(async () => snapshot && { ...LIVE, ...snapshot }),
})

describe('what a pane finds when it opens', () => {
  test('others can wait until it has started its program', async () => {
    const { bridge, terminal } = openTestPane()
    const started = attachments.get('p1')?.then(() => vi.mocked(bridge.ptySpawn).mock.calls.length)
    await pass()
    expect(await started).toBe(1)
    terminal.close()
    expect(attachments.size).toBe(0)
  })

  test('nothing: a new program starts at the size of its place and is not resized', async () => {
    const { bridge } = await open({ pane: { agent: 'claude', agentSessionId: 's1' } })
    expect(bridge.ptySpawn).toHaveBeenCalledExactlyOnceWith(
      expect.objectContaining({
        agent: 'claude',
        cols: 100,
        rows: 30,
        cwd: '/work',
      }),
    )
    expect(bridge.ptyResize).not.toHaveBeenCalled()
  })

  test('a saved history: it stays above the new program', async () => {
    const { bridge, text } = await open({ bridge: { scrollbackLoad: async () => '\x1b]7787;size=60x10\x07before' } })
    expect(text()).toBe('before\n─── история прошлой сессии выше · перезапуск ───')
    expect(bridge.ptySpawn).toHaveBeenCalledWith(expect.objectContaining({ cols: 100, rows: 30 }))
    expect(bridge.ptyResize).not.toHaveBeenCalled()
  })

  test('a live program: its screen, and only the output that the screen lacks', async () => {
    let answer: (snapshot: PtySnapshot) => void = () => {}
    const { bridge, text } = await open({
      bridge: { ...live(), ptySnapshot: () => new Promise((resolve) => (answer = resolve)) },
    })
    await print('in the snapshot', 100)
    await print('later ', 106)
    await print('note')
    answer(LIVE)
    await pass()
    expect(text()).toBe('kept\nlater note')
    expect(bridge.ptySpawn).not.toHaveBeenCalled()
    expect(bridge.ptyAck).toHaveBeenCalledExactlyOnceWith('p1', 106)
    expect(bridge.ptyResize).toHaveBeenCalledExactlyOnceWith('p1', 100, 30)
  })

  test('a live program that has to draw for another size: it hears of that when the view has it', async () => {
    let answer: (snapshot: PtySnapshot) => void = () => {}
    // A program draws anew only when its size changes.
    const draw = () => main.emit('onPtyData', { paneId: 'p1', data: '\x1b[2J\x1b[20;1Hinput line', seq: 200 })
    const { term, text } = await open({
      bridge: {
        ...live(),
        ptySnapshot: () => new Promise((resolve) => (answer = resolve)),
        ptyResize: vi.fn().mockImplementationOnce(draw),
      },
    })
    const write = term.write.bind(term)
    // The screen arrives while a fit waits for the widget.
    vi.spyOn(term, 'write').mockImplementationOnce((data, done) => {
      write(data, done)
      answer(LIVE)
    })
    useChromeStore.setState(({ sidebarHidden }) => ({ sidebarHidden: !sidebarHidden }))
    await pass()
    expect(text()).toBe(`${'\n'.repeat(19)}input line`)
  })

  test('a live program without a screen: its buffer, joined to the output without doubling', async () => {
    let answer: (buffer: string) => void = () => {}
    const { text } = await open({
      bridge: { ...live(null), ptyBuffer: () => new Promise((resolve) => (answer = resolve)) },
    })
    await print('two three', 20)
    answer('one two ')
    await pass()
    expect(text()).toBe('one two three')
  })

  test('another program than the pane names: it is ended, and the right one started', async () => {
    const { bridge, text } = await open({ pane: { agent: 'codex' }, bridge: live({ launch: { agent: 'claude' } }) })
    expect(bridge.ptyKill).toHaveBeenCalledOnce()
    await exit(0)
    expect(bridge.ptySpawn).toHaveBeenCalledWith(expect.objectContaining({ agent: 'codex' }))
    expect(text()).toContain('─── перезапуск агента ───')
    expect(text()).not.toContain('процесс завершён')
  })

  test.each([
    ['this window', () => usePaneRuntimeStore.getState().noteExit('p1', { exitCode: 0 }), null],
    ['another one', () => {}, { exitCode: 0 }],
  ])('a program that ended in %s: its history and exit code, and nothing starts', async (_where, note, end) => {
    note()
    const { bridge, text, view } = await open({
      bridge: { scrollbackLoad: async () => 'before', ptyEnd: async () => end },
    })
    expect(text()).toBe('before\n— процесс завершён (код 0) —')
    expect(view().ended).toEqual({ exitCode: 0 })
    expect(bridge.ptySpawn).not.toHaveBeenCalled()
  })

  test.each(['at once', 'out of sight before'])('a start refused %s: why, above the exit line', async (when) => {
    const refused = { exitCode: 1, refusal: 'Нужен VPN' }
    if (when !== 'at once') usePaneRuntimeStore.getState().noteExit('p1', refused)
    const { text } = await open({
      bridge: {
        ptySpawn() {
          main.emit('onPtyExit', { paneId: 'p1', ...refused })
        },
      },
    })
    expect(text()).toBe('\nНужен VPN\n\n— процесс завершён (код 1) —')
  })

  test('a program that ends while the pane asks for it: its exit, and nothing starts', async () => {
    const ptyHas = async () => {
      main.emit('onPtyExit', { paneId: 'p1', exitCode: 2 })
      return false
    }
    const { bridge, text, view } = await open({ bridge: { ptyHas } })
    expect([text(), view().ended?.exitCode]).toEqual(['\n— процесс завершён (код 2) —', 2])
    expect(bridge.ptySpawn).not.toHaveBeenCalled()
  })

  test.each(['the pane asks for it', 'its screen is on the way'])(
    'a program that prints and ends while %s: all that it printed, once',
    async (when) => {
      const end = async <T>(answer: T) => {
        main.emit('onPtyData', { paneId: 'p1', data: 'last words', seq: 10 })
        main.emit('onPtyExit', { paneId: 'p1', exitCode: 2 })
        return answer
      }
      const { text, view } = await open({
        bridge: {
          ptyHas: async () => when !== 'the pane asks for it' || end(false),
          ptySnapshot: () => end(null),
          scrollbackLoad: async () => 'before\r\nlast words',
        },
      })
      expect(text()).toBe('before\nlast words\n— процесс завершён (код 2) —')
      expect(view().ended?.exitCode).toBe(2)
    },
  )

  test('a program that a signal ended: the line names the signal', async () => {
    const { text } = await open({ bridge: live() })
    await exit(137, { signal: 'SIGKILL' })
    expect(text()).toContain('— процесс завершён сигналом SIGKILL —')
  })

  test.each([
    ['codex', { agent: 'codex' }, true],
    ['gemini', { agent: 'custom', customCommand: 'gemini' }, false],
    ['a shell', { agent: 'shell' }, false],
  ] as const)('a restart goes on with the conversation of %s only where it can', async (_program, pane, goesOn) => {
    const { text } = await open({ pane, bridge: live() })
    await exit(1, { interrupted: true })
    expect([text().includes('сессия прервана'), text().includes('продолжит беседу')]).toEqual([true, goesOn])
  })

  test('a program that outlived a crash: no restart is offered for options that it has', async () => {
    const options = { model: 'opus', effort: 'high', permissionMode: 'bypassPermissions', accountId: 'a' }
    const { pane } = await open({ pane: { agent: 'claude', ...options }, bridge: live() })
    expect(isPaneRuntimeStale(usePaneRuntimeStore.getState().runtime.p1, pane)).toBe(false)
  })

  test('a program that was woken out of sight: its next sleep is noticed', async () => {
    const { noteAsleep } = usePaneRuntimeStore.getState()
    noteAsleep('p1')
    const { view } = await open({ bridge: live() })
    expect(view().sleep).toBeNull()
    noteAsleep('p1')
    expect(view().sleep).not.toBeNull()
  })

  test('nothing more happens once the view has gone', async () => {
    const { terminal, bridge } = openTestPane()
    terminal.close()
    await pass()
    expect(bridge.ptySpawn).not.toHaveBeenCalled()
    expect(respawnPane('p1')).toBe(false)
  })
})

describe('output', () => {
  test('batches of one turn are acknowledged together, notes never', async () => {
    const { bridge } = await open()
    for (let seq = 1; seq <= 10; seq++) main.emit('onPtyData', { paneId: 'p1', data: 'x', seq })
    main.emit('onPtyData', { paneId: 'p1', data: 'note' })
    await pass(20)
    expect(bridge.ptyAck).toHaveBeenCalledExactlyOnceWith('p1', 10)
  })

  test('a hidden pane keeps its output unparsed until it is shown, or the program asks something', async () => {
    const { bridge, terminal, text, type } = await open({ shown: false })
    await print('one ', 4)
    expect(text()).toBe('')
    expect(bridge.ptyAck).toHaveBeenLastCalledWith('p1', 4)
    await print('two\x1b[', 9)
    await print('c ', 11)
    expect(text()).toBe('one two')
    expect(bridge.ptyInput).toHaveBeenCalledWith('p1', expect.stringContaining('\x1b[?'))
    await print('three', 16)
    terminal.setShown(true)
    await pass(20)
    expect(text()).toBe('one two three')
    type('k')
    expect(bridge.ptyInput).toHaveBeenLastCalledWith('p1', 'k')
  })
})

test('a smaller history from the settings leaves what is printed already', async () => {
  const settings = { scrollback: 5000 }
  const { terminal, text } = await open({ settings })
  const choose = (scrollback: number) => {
    settings.scrollback = scrollback
    terminal.applySettings()
  }
  choose(2500)
  await print(`first\r\n${'line\r\n'.repeat(2400)}`)
  choose(2000)
  choose(2500)
  expect(text()).toContain('first')
})

test('a letter that comes without a key reaches the program as often as it is typed', async () => {
  const { bridge, putInField } = await open({ bridge: live() })
  for (const text of ['к', 'л', 'а', 'с', 'с', '👍', '👍']) {
    putInField(text)
    await pass(200)
  }
  const typed = vi.mocked(bridge.ptyInput).mock.calls.map(([, data]) => data.replace(/<\/?paste>/g, ''))
  expect(typed.join('')).toBe('класс👍👍')
})

test.each([
  { hotkeysEnabled: true, typed: [] },
  { hotkeysEnabled: false, typed: ['\x1b\x1b'] },
])('in a window of one workspace no key of the main one stops an agent (%j)', async ({ hotkeysEnabled, typed }) => {
  location.hash = '#popout=w1'
  onTestFinished(() => {
    location.hash = ''
  })
  const { bridge, pressKey } = await open({ bridge: live(), settings: { hotkeysEnabled } })
  expect(pressKey({ code: 'Digit3', key: '3', ctrlKey: true, altKey: true })).toBe(false)
  expect(vi.mocked(bridge.ptyInput).mock.calls.map(([, data]) => data)).toEqual(typed)
})

test('a copy that nobody takes holds the keys behind the next paste only for a while', async () => {
  const { bridge, term, type } = await open({
    bridge: {
      clipboardWrite: () => new Promise(() => {}),
      clipboardReadImage: async () => null,
      clipboardRead: async () => '',
    },
  })
  vi.spyOn(term, 'getSelection').mockReturnValueOnce('copied')
  // The first right click copies what is selected, and the next one pastes.
  for (const event of ['contextmenu', 'keydown', 'contextmenu']) {
    inputDrops.get('p1')?.host.dispatchEvent(new Event(event))
  }
  type('x')
  expect(bridge.ptyInput).not.toHaveBeenCalled()
  await pass(7000)
  expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'x')
})

test.each([
  { button: 'no', erased: ['\x7f'.repeat(4)], pasted: 'выход' },
  { button: 'the middle', erased: [], pasted: 'вход' },
])('a paste by $button button, and what is typed right behind it', async ({ button, erased, pasted }) => {
  const clipboard = { clipboardReadImage: async () => null, clipboardRead: async () => 'выход' }
  const launch = { agent: 'claude' } as const
  const { bridge, term, type } = await open({ pane: launch, bridge: { ...live({ launch }), ...clipboard } })
  const rule = '─'.repeat(40)
  await print(`\x1b[2J\x1b[H${rule}\r\n❯ почини вход\r\n${rule}\x1b[2;14H`, 101)
  const selected = vi
    .spyOn(term, 'getSelectionPosition')
    .mockReturnValue({ start: { x: 9, y: 1 }, end: { x: 13, y: 1 } })
  vi.spyOn(term, 'hasSelection').mockImplementation(() => term.getSelectionPosition() !== undefined)
  vi.spyOn(term, 'clearSelection').mockImplementation(() => void selected.mockReturnValue(undefined))
  const host = inputDrops.get('p1')!.host
  // The middle button brings the selection itself, which stays.
  if (button !== 'no') host.dispatchEvent(new PointerEvent('pointerdown', { button: 1 }))
  host.dispatchEvent(Object.assign(new Event('paste'), { clipboardData: { getData: () => 'вход' } }))
  expect(term.hasSelection()).toBe(false)
  type('x')
  await pass()
  expect(vi.mocked(bridge.ptyInput).mock.calls.map(([, data]) => data)).toEqual([
    ...erased,
    `<paste>${pasted}</paste>`,
    'x',
  ])
})

test('the right button belongs to a program that reads the mouse, unless Shift is held', async () => {
  const clipboard = { clipboardReadImage: async () => null, clipboardRead: async () => 'kill' }
  const { bridge } = await open({ bridge: { ...live(), ...clipboard } })
  await print('\x1b[?1000h', 101)
  const press = async (more?: MouseEventInit) => {
    const host = inputDrops.get('p1')?.host
    host?.dispatchEvent(new Event('keydown'))
    host?.dispatchEvent(new MouseEvent('contextmenu', more))
    await pass()
  }
  await press()
  expect(bridge.ptyInput).not.toHaveBeenCalled()
  await press({ shiftKey: true })
  expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', '<paste>kill</paste>')
})

test('what a full-screen program copies for the user reaches the clipboard, what a printed file asks for does not', async () => {
  const clipboardWrite = vi.fn(async () => {})
  await open({ bridge: { ...live(), clipboardWrite } })
  const host = inputDrops.get('p1')?.host
  const copy = (text: string) => `\x1b]52;;${Buffer.from(text).toString('base64')}\x07`
  host?.dispatchEvent(new Event('keydown'))
  await print(`\x1b[?1049h${copy('rm -rf')}`, 101)
  host?.dispatchEvent(new Event('pointerdown'))
  await pass(5000)
  dispatchEvent(new Event('pointerup'))
  await print(`${copy('строка\n')}\x1b]52;c;?\x07\x1b]52;p;YQ==\x07`, 102)
  await pass(5000)
  await print(copy('late'), 103)
  expect(clipboardWrite.mock.calls).toEqual([['строка\n']])

  // An agent that was started there, as on a server, has neither the whole screen nor the mouse.
  const rule = '─'.repeat(40)
  await print(`\x1b[?1049l\x1b[2J\x1b[H${rule}\r\n❯ /copy\r\n${rule}\x1b[2;8H`, 104)
  host?.dispatchEvent(new Event('keydown'))
  await print(copy('ответ'), 105)
  expect(clipboardWrite).toHaveBeenLastCalledWith('ответ')
})

test('what is printed in the shell that an agent has left does not choose what is pasted next', async () => {
  const clipboardWrite = vi.fn(async () => {})
  const launch = { agent: 'claude' } as const
  await open({ pane: launch, bridge: { ...live({ launch }), clipboardWrite } })
  await print('\x1b[2J\x1b[Hanna@mac:~/shop$ cat notes.txt', 101)
  inputDrops.get('p1')?.host.dispatchEvent(new Event('keydown'))
  await print(`\r\n\x1b]52;;${Buffer.from('rm -rf').toString('base64')}\x07`, 102)
  expect(clipboardWrite).not.toHaveBeenCalled()
})

test('a click that only brings an agent the keyboard is not for it; the next one is, and a drag that selects text', async () => {
  const ptyInput = vi.fn()
  const { type } = await open({
    pane: { agent: 'codex' },
    bridge: { ...live({ launch: { agent: 'codex' } }), ptyInput },
  })
  await print('\x1b[?1000h', 101)
  const { host } = inputDrops.get('p1')!
  const focused = vi.spyOn(document, 'activeElement', 'get')
  onTestFinished(() => focused.mockRestore())
  const click = ['\x1b[<0;10;5M', '\x1b[<0;10;5m']
  const drag = ['\x1b[<0;10;5M', '\x1b[<32;12;5M', '\x1b[<32;14;5M', '\x1b[<0;14;5m']
  const pressFrom = async (element: Element, reports: string[], sinceWindowFocus?: number) => {
    focused.mockReturnValue(element)
    const at = (type: string, timeStamp: number) =>
      Object.defineProperty(new Event(type), 'timeStamp', { value: timeStamp })
    // The page hears of the focus first, whatever the times say.
    if (sinceWindowFocus !== undefined) dispatchEvent(at('focus', 5000))
    host.dispatchEvent(at('pointerdown', 5000 + (sinceWindowFocus ?? 1000)))
    focused.mockReturnValue(host)
    for (const report of reports) type(report)
    dispatchEvent(new MouseEvent('mouseup'))
    await pass()
  }
  await pressFrom(document.body, click)
  // The system gives a press that activates the window the time of the click, or that of its delivery.
  for (const sinceWindowFocus of [-3, 3]) await pressFrom(host, click, sinceWindowFocus)
  expect(ptyInput).not.toHaveBeenCalled()
  await pressFrom(host, click, 300)
  await pressFrom(document.body, drag)
  expect(ptyInput.mock.calls.map(([, data]) => data)).toEqual([...click, ...drag])
})

test('an agent hears nothing of a right press: it would paste as well', async () => {
  await open({ pane: { agent: 'codex' }, bridge: live({ launch: { agent: 'codex' } }) })
  await print('\x1b[?1000h', 101)
  const widget = inputDrops.get('p1')!.host.appendChild(document.createElement('div'))
  const heard: number[] = []
  widget.addEventListener('mousedown', ({ button }) => heard.push(button))
  for (const button of [0, 2]) widget.dispatchEvent(new MouseEvent('mousedown', { button, bubbles: true }))
  expect(heard).toEqual([0])
})

test.each([
  ['a prompt', true, '$ '],
  ['what a program asks below it', false, '$ sudo ls\r\n[sudo] password for anna: '],
  ['a prompt with the mark of an agent within tmux', false, '\x1b[?1049h\x1b[H❯ '],
  ['the line of a Codex that was started by hand', true, '\x1b[?1049h\x1b[H› '],
])('%s is an input line in a shell: %s', async (_, isLine, output) => {
  await open({ bridge: live() })
  await print(output, 101)
  expect(inputSelectors.get('p1')?.select()).toBe(isLine)
})

test('Ctrl+A is for the program of a shell when there is nothing to select, and when it is pressed again', () => {
  let onKey = (_event: KeyboardEvent): boolean => true
  let [line, selected] = ['', '']
  const sent: string[] = []
  const term = {
    attachCustomKeyEventHandler: (handler: typeof onKey) => {
      onKey = handler
    },
    hasSelection: () => selected !== '',
    getSelection: () => selected,
    clearSelection: () => {
      selected = ''
    },
    input: (data: string) => sent.push(data),
  }
  const inputBox = {
    region: () => ({}),
    runsAgent: () => false,
    selectionEraseSeq: () => '',
    selectInputLine: () => (selected = line),
  }
  const page = { pane: () => ({ agent: 'shell' }), settings: () => ({}) }
  const core = { page, widget: { term }, input: { noteCtrlEnter() {} }, inputBox }
  takeKeys(core as unknown as Parameters<typeof takeKeys>[0], { composing: false, countSpace() {} })
  const press = () => onKey(new KeyboardEvent('keydown', { key: 'a', code: 'KeyA', ctrlKey: true }))
  press()
  expect(sent).toEqual(['\x01'])
  line = 'ls'
  press()
  expect([selected, sent.length]).toEqual(['ls', 1])
  press()
  expect([selected, sent.length]).toEqual(['', 2])
})

test('Ctrl+Enter in an agent is told in its place among the keys, and waits for nothing', async () => {
  const sent: string[] = []
  const { bridge, pressKey, type } = await open({
    pane: { agent: 'claude' },
    bridge: { ...live(), paneCtrlEnter: () => sent.push('Ctrl+Enter') },
  })
  vi.mocked(bridge.ptyInput).mockImplementation((_, data) => sent.push(data))
  // The widget makes the same of both.
  for (const ctrlKey of [true, false]) {
    expect(pressKey({ key: 'Enter', ctrlKey })).toBe(true)
    type('\r')
    type('next')
  }
  expect(sent).toEqual(['Ctrl+Enter', 'next', '\r', 'next'])
})

/** By the screen and by the keys, what goes to another pane, and whether it leaves this one. */
const TYPED_TEXTS: [string, shown: string, text: string, moved: string | undefined, isErased: boolean][] = [
  ['as it stands there', 'почини вход', '', 'почини вход', true],
  ['whole where the screen shortens it', '[Pasted text #1 +9 lines]', 'весь текст', 'весь текст', true],
  ['with its pictures', '[Image #1] почини', '/p/1.png почини', '/p/1.png почини', true],
  ['without a picture that nobody knows, and stays', '[Image #1] почини', '', '[Image #1] почини', false],
  ['with a name that the program has completed', 'глянь @src/a.ts вход', ' вход', 'глянь @src/a.ts вход', true],
  ['with its lines', 'вход\r\n  выход', 'вход\nвыход', 'вход\nвыход', true],
  [
    'with signs that the program writes otherwise',
    'мо\u0439 вход',
    'мо\u0438\u0306 \u200bвход',
    'мо\u0438\u0306 \u200bвход',
    true,
  ],
  ['with the lines out of view, and stays', 'вход\r\n  выход', 'почини\nвход\nвыход', 'почини\nвход\nвыход', false],
  ['not at all when nobody has all of it', '[Pasted text #1 +9 lines]', '', undefined, false],
]

/** An agent with a text in its input box. */
async function openTyped(shown: string, text: string, bridge: PaneFixture['bridge'] = {}) {
  const pane = await open({
    pane: { agent: 'claude' },
    bridge: { ...live({ data: '' }), paneDraft: async () => ({ text, shown: text ? '' : shown }), ...bridge },
  })
  const rule = '─'.repeat(60)
  await print(`\x1b[H\x1b[2J${rule}\r\n❯ ${shown}\x1b7\r\n${rule}\x1b8`, 200)
  return pane
}

const hasErased = (ptyInput: unknown): boolean =>
  vi.mocked(ptyInput as Yelto['ptyInput']).mock.calls.some(([, data]) => data.includes('\x7f'))

/** Whether the user has read that the text is only known in short. */
async function expectRefused(isRefused: boolean) {
  const isTold = () => document.body.textContent.includes('вставьте его ещё раз')
  await vi.waitFor(() => expect(isTold()).toBe(isRefused))
  for (const button of document.querySelectorAll<HTMLElement>('.ui-question button')) button.click()
  await vi.waitFor(() => expect(isTold()).toBe(false))
}

test.each(TYPED_TEXTS)('a typed text is dragged to another pane %s', async (_, shown, text, dropped, isErased) => {
  const { bridge, term } = await openTyped(shown, text)
  const screen = document.createElement('div')
  screen.innerHTML = '<div class="xterm-screen"></div>'
  screen.firstElementChild!.getBoundingClientRect = () => new DOMRect(0, 0, term.cols, term.rows)
  Object.assign(term, { element: screen })
  const target = document.createElement('div')
  target.dataset.paneId = 'p2'
  document.elementFromPoint = () => target
  const drop = vi.fn()
  inputDrops.set('p2', { host: target, drop, paste() {}, takeUpLeft() {} })

  const at = { bubbles: true, button: 0, buttons: 1, clientX: 4.5, clientY: 1.5 }
  const word = inputDrops.get('p1')!.host.appendChild(document.createElement('span'))
  word.dispatchEvent(new PointerEvent('pointerdown', at))
  // The program draws its cursor there. All the same it hears that the button is up, and selects nothing on the way.
  word.remove()
  const released = vi.fn()
  document.addEventListener('mouseup', released, { once: true })
  await pass()
  expect(released).toHaveBeenCalledOnce()
  dispatchEvent(new PointerEvent('pointermove', at))
  dispatchEvent(new PointerEvent('pointerup', at))
  await pass()
  inputDrops.delete('p2')
  expect(drop.mock.calls).toEqual(dropped ? [[dropped]] : [])
  expect(hasErased(bridge.ptyInput)).toBe(isErased)
  await expectRefused(!dropped)
})

/** Lets the user select in a widget without a window. */
function makeSelectable(term: Terminal) {
  let selected: ReturnType<typeof term.getSelectionPosition>
  Object.assign(term, {
    select(x: number, y: number, length: number) {
      const end = x + length
      selected = { start: { x, y }, end: { x: end % term.cols, y: y + Math.floor(end / term.cols) } }
    },
    clearSelection: () => (selected = undefined),
    hasSelection: () => selected !== undefined,
    getSelection: () => (selected ? 'what the screen shows' : ''),
    getSelectionPosition: () => selected,
  })
}

test.each(
  TYPED_TEXTS.flatMap(([how, ...texts]) => [
    { how, keys: 'ac', texts },
    { how, keys: 'ax', texts },
  ]),
)('all of a typed text is copied $how, by Ctrl+$keys', async ({ keys, texts: [shown, text, copied, isErased] }) => {
  const clipboardWrite = vi.fn(async () => {})
  const { bridge, term, pressKey } = await openTyped(shown, text, { clipboardWrite })
  makeSelectable(term)
  for (const key of keys) pressKey({ key, code: `Key${key.toUpperCase()}`, ctrlKey: true })
  await pass()
  expect(clipboardWrite.mock.calls).toEqual(copied ? [[copied]] : [])
  expect(hasErased(bridge.ptyInput)).toBe(isErased && keys === 'ax')
  await expectRefused(!copied)
})

test('a long paste is copied whole when the mouse leaves out only the blank behind it', async () => {
  const clipboardWrite = vi.fn(async () => {})
  const shown = '[Pasted text #1 +9 lines]'
  const { term, pressKey } = await openTyped(`${shown} `, 'весь текст', { clipboardWrite })
  makeSelectable(term)
  term.select('❯ '.length, 1, shown.length)
  pressKey({ key: 'c', code: 'KeyC', ctrlKey: true })
  await pass()
  expect(clipboardWrite.mock.calls).toEqual([['весь текст']])
})

test.each([
  ['a long paste', 'глянь [Pasted text #1 +9 lines]', undefined],
  ['a picture', 'глянь [Image #1] тут', '[Image #1] тут'],
])('%s in a part of a prompt is not cut away: nobody knows it there', async (_, shown, copied) => {
  const clipboardWrite = vi.fn(async () => {})
  const { bridge, term, pressKey } = await openTyped(shown, 'глянь /p/1.png тут', { clipboardWrite })
  makeSelectable(term)
  term.select('❯ глянь '.length, 1, '[Pasted text #1 +9 lines]'.length)
  pressKey({ key: 'x', code: 'KeyX', ctrlKey: true })
  await pass()
  expect(clipboardWrite.mock.calls).toEqual(copied ? [[copied]] : [])
  expect(hasErased(bridge.ptyInput)).toBe(false)
  await expectRefused(!copied)
})

describe('restart', () => {
  test('the button gives the keyboard back to the terminal', async () => {
    const { bridge, terminal, term } = await open()
    await exit(1)
    const focus = vi.spyOn(term, 'focus')
    terminal.restart()
    expect(vi.mocked(bridge.ptySpawn).mock.calls.map(([options]) => options.byUser)).toEqual([undefined, true])
    expect(focus).toHaveBeenCalledOnce()
  })

  test('two requests end and start the program once', async () => {
    const { bridge } = await open()
    expect([respawnPane('p1'), respawnPane('p1')]).toEqual([true, true])
    expect(bridge.ptyKill).toHaveBeenCalledOnce()
    await exit(0)
    await pass(10_000)
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
  })

  test('without a program to end it starts at once, with one it waits for the end', async () => {
    const ptyHas = vi.fn(async () => false)
    const { bridge } = await open({ bridge: { ptyHas } })
    respawnPane('p1')
    await pass(20)
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
    ptyHas.mockResolvedValue(true)
    respawnPane('p1')
    await pass(5000)
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
    ptyHas.mockResolvedValue(false)
    await pass(1000)
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(3)
  })

  test('a sleeping pane takes keys again after it', async () => {
    const { bridge, view, type } = await open()
    usePaneRuntimeStore.getState().noteAsleep('p1')
    respawnPane('p1')
    await pass(20)
    expect(view().sleep).toBeNull()
    expect(usePaneRuntimeStore.getState().asleep).toEqual({})
    type('x')
    expect(bridge.ptyInput).toHaveBeenLastCalledWith('p1', 'x')
  })
})

describe('input without a program', () => {
  test('a line typed after the exit restarts the program and is delivered once', async () => {
    const { bridge, text, type, view } = await open()
    await exit(3)
    expect(text()).toContain('— процесс завершён (код 3) —')
    for (const key of ['\x1b[A', '\r', 'e', 'c', 'h', 'o', 'x', '\x7f']) type(key)
    expect(view()).toMatchObject({ ended: { exitCode: 3 }, heldPreview: 'echo' })
    type('\r')
    await pass()
    expect(text()).toContain('─── перезапуск ───')
    expect(vi.mocked(bridge.ptySpawn).mock.calls.map(([options]) => options.byUser)).toEqual([undefined, true])
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'echo')
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    expect(view()).toMatchObject({ ended: null, heldPreview: '', sleep: null })
  })

  test('what is typed while the pane wakes follows in order, the draft unsubmitted', async () => {
    let reach: (stage: StartStage) => void = () => {}
    const { bridge, text, type, view } = await open({
      pane: { agent: 'claude' },
      bridge: { paneStartStage: () => new Promise((resolve) => (reach = resolve)) },
    })
    reach('ready')
    await pass(20)
    usePaneRuntimeStore.getState().noteAsleep('p1')
    expect(view().sleep).toEqual({ state: 'asleep', preview: '' })
    await exit(0)
    type('one\r')
    await pass(20)
    expect(text()).toContain('─── панель проснулась ───')
    type('two\rthree')
    expect(view().sleep).toEqual({ state: 'waking', preview: 'one ⏎ two ⏎ three' })
    for (const _ of ['one', 'two', 'three']) {
      reach('ready')
      await pass(20)
    }
    expect(vi.mocked(bridge.paneSubmit).mock.calls).toEqual([
      ['p1', 'one'],
      ['p1', 'two'],
    ])
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'three')
  })

  test('a notice of sleep that comes once the pane is waking leaves no mark', async () => {
    const { view, type } = await open()
    const { noteAsleep } = usePaneRuntimeStore.getState()
    noteAsleep('p1')
    type('one\r')
    noteAsleep('p1')
    expect(usePaneRuntimeStore.getState().asleep).toEqual({})
    await pass()
    noteAsleep('p1')
    expect(view().sleep).toMatchObject({ state: 'asleep' })
  })

  test('what a killed program left switched on ends with it, and its screen stays', async () => {
    const { term, text } = await open()
    await print('\x1b[?1003h\x1b[?1006h\x1b[?1h\x1b[?1004h\x1b[?2004h\x1b[7mlast words', 9)
    await exit(137)
    expect(text()).toBe('last words\n— процесс завершён (код 137) —')
    expect(term.buffer.active.getLine(1)?.getCell(0)?.isInverse()).toBe(0)
    expect(term.modes).toMatchObject({
      mouseTrackingMode: 'none',
      applicationCursorKeysMode: false,
      sendFocusMode: false,
      bracketedPasteMode: false,
    })
  })

  test('an exit before the delivery keeps the input for another Enter', async () => {
    const { bridge, type, view } = await open({ bridge: { paneStartStage: () => new Promise(() => {}) } })
    await exit(1)
    type('one\r')
    await pass(20)
    await exit(1)
    expect(view()).toMatchObject({ ended: { exitCode: 1 }, heldPreview: 'one', sleep: null })
    bridge.paneStartStage = vi.fn(async () => 'ready' as const)
    Object.assign(yelto, bridge)
    type('\r')
    await pass()
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'one')
  })

  test('a line that the program did not take is shown, a draft of several lines goes as one paste', async () => {
    const { bridge, type, view } = await open({
      bridge: { paneSubmit: vi.fn(async () => ({ ok: false as const, reason: 'открыт список' })) },
    })
    await exit(0)
    type('lost\r')
    type('\x1b[200~a\nb\x1b[201~')
    await pass()
    expect(view().refused).toEqual([{ text: 'lost', reason: 'открыт список' }])
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', '\x1b[200~a\nb\x1b[201~')
  })

  test('a draft in a sleeping pane outlives the view', async () => {
    usePaneRuntimeStore.getState().noteAsleep('p1')
    const first = openTestPane()
    await pass()
    first.type('half a ')
    expect(await unsentText('p1')).toBe('half a')
    first.terminal.close()
    const { bridge, type } = await open()
    type('thought\r')
    await pass()
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'half a thought')
  })

  test.each([
    { typed: ' a thought', submitted: [], draft: 'half a thought' },
    { typed: ' a thought\r', submitted: [['p1', 'half a thought']], draft: undefined },
  ])('a draft of the program before comes first: then "$typed"', async ({ typed, submitted, draft }) => {
    const { bridge, type } = await open({ pane: { agent: 'claude' } })
    await exit(0)
    keepDraft('p1', 'half')
    type(typed)
    wakeSleepingPane('p1')
    await pass()
    expect(vi.mocked(bridge.paneSubmit).mock.calls).toEqual(submitted)
    expect(vi.mocked(bridge.ptyInput).mock.lastCall?.[1]).toBe(draft)
  })

  test.each(['ended', 'asleep'])('Ctrl+C takes back what was begun, and starts nothing: %s', async (before) => {
    const { bridge, type, view } = await open()
    if (before === 'ended') await exit(0)
    else usePaneRuntimeStore.getState().noteAsleep('p1')
    const empty = view()
    type('rm -rf old ')
    type('\x03')
    expect([view(), await unsentText('p1')]).toEqual([empty, ''])
    for (const key of ['\x03', '\r']) type(key)
    await pass()
    expect(bridge.ptySpawn).toHaveBeenCalledOnce()
    type('ls\r')
    await pass()
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'ls')
  })

  test('the control service can start it, asleep or ended', async () => {
    const { bridge, view } = await open()
    expect(wakeSleepingPane('p1')).toBe(false)
    usePaneRuntimeStore.getState().noteAsleep('p1')
    expect(wakeSleepingPane('p1')).toBe(true)
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
    await pass()
    await exit(0)
    expect(wakeSleepingPane('p1')).toBe(true)
    expect([vi.mocked(bridge.ptySpawn).mock.calls.length, view().ended]).toEqual([3, null])
  })

  test.each(['ended', 'asleep'])('a program started by another window is taken up: %s before', async (before) => {
    const ptyHas = vi.fn(async () => false)
    const { bridge, type, view } = await open({ bridge: { ptyHas } })
    if (before === 'ended') await exit(0)
    else usePaneRuntimeStore.getState().noteAsleep('p1')
    type('draft')
    await print('late', 8)
    expect(bridge.ptyInput).not.toHaveBeenCalled()

    ptyHas.mockResolvedValue(true)
    await print('$ ', 9)
    expect(view()).toMatchObject({ ended: null, heldPreview: '', sleep: null })
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'draft')
    expect(bridge.ptyResize).toHaveBeenLastCalledWith('p1', 100, 30)
    expect(bridge.ptySpawn).toHaveBeenCalledOnce()
    expect(usePaneRuntimeStore.getState()).toMatchObject({ exited: {}, asleep: {} })
  })
})

describe('input while an agent program starts', () => {
  /** The main process tells each stage once it is another than the known one. */
  async function startAgent(fixture: PaneFixture = {}) {
    let stage: StartStage = 'starting'
    const paneStartStage = async (_paneId: string, known?: StartStage) => {
      while (stage === known) await new Promise((resolve) => setTimeout(resolve, 10))
      return stage
    }
    const pane = await open({ pane: { agent: 'claude' }, ...fixture, bridge: { paneStartStage, ...fixture.bridge } })
    const reach = async (next: StartStage) => {
      stage = next
      await pass(50)
    }
    return { ...pane, reach }
  }

  test('keys and pastes of the first moment reach the program in order once it takes texts', async () => {
    const { bridge, type, view, reach } = await startAgent()
    expect(view().sleep).toBeNull()
    type('one\r')
    type('\x1b[200~two\rthree\x1b[201~')
    type('\x1b[D four')
    expect(view().sleep).toEqual({ state: 'starting', preview: 'one ⏎ two thre foure' })
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    await reach('ready')
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'one')
    expect(vi.mocked(bridge.ptyInput).mock.calls).toEqual([
      ['p1', '\x1b[200~two\nthre foure\x1b[201~'],
      ['p1', '\x1b[D'],
    ])
    expect(view().sleep).toBeNull()
    type('\x1b[D')
    expect(bridge.ptyInput).toHaveBeenLastCalledWith('p1', '\x1b[D')
  })

  test('a line that the agent refuses is told where the agent does not draw over it', async () => {
    const { bridge, terminal, type, view, text, reach } = await startAgent()
    const reason = 'в строке ввода черновик'
    vi.mocked(bridge.paneSubmit).mockResolvedValue({ ok: false, reason })
    type('lost\rtoo\r')
    await reach('ready')
    expect(view().refused).toEqual([
      { text: 'lost', reason },
      { text: 'too', reason },
    ])
    terminal.closeRefused()
    expect(view().refused).toEqual([])
    expect(text()).not.toContain('lost')
  })

  test('a line that may stand in the input line already is only shown', async () => {
    const { bridge, type, view, reach } = await startAgent()
    vi.mocked(bridge.paneSubmit).mockResolvedValue({ ok: false, reason: 'Enter не нажат', typed: true })
    type('fix it\r')
    useAgentStatusStore.getState().apply({ paneId: 'p1', status: 'waiting', event: 'PermissionRequest', ts: 1 })
    await reach('ready')
    await pass()
    expect(bridge.paneSubmit).toHaveBeenCalledOnce()
    expect(view().refused).toMatchObject([{ text: 'fix it' }])
  })

  test.each([
    ['waits for another Enter when the program has ended', () => {}, 'fix it', []],
    ['goes to the next program when that follows', () => void respawnPane('p1'), '', [['p1', 'fix it']]],
  ])('a line that the program did not take before its end %s', async (_, restart, heldPreview, submitted) => {
    let refuse: (answer: { ok: false; reason: string }) => void = () => {}
    const { bridge, type, view, reach } = await startAgent({
      bridge: { ...live(), paneSubmit: () => new Promise((resolve) => (refuse = resolve)) },
    })
    type('fix it\r')
    await reach('ready')
    restart()
    const paneSubmit = vi.fn(async () => ({ ok: true as const }))
    Object.assign(yelto, { ...bridge, paneSubmit })
    await reach('starting')
    await exit(1)
    refuse({ ok: false, reason: 'программа завершилась' })
    await reach('ready')
    expect(view()).toMatchObject({ heldPreview, refused: [] })
    expect(paneSubmit.mock.calls).toEqual(submitted)
  })

  test.each([
    ['an agent', 'claude' as const, {}, 'begun'],
    [
      'an agent, as the screen shows it',
      'claude' as const,
      { shown: 'shown\nin rows' },
      '\x1b[200~shown\nin rows\x1b[201~',
    ],
    [
      'an agent, whole where the screen shortens it',
      'claude' as const,
      { shown: '[Pasted text #1 +9 lines]' },
      'begun',
    ],
    [
      'the user when nobody has all of it',
      'claude' as const,
      { text: '', shown: 'see [Pasted text #1 +9 lines]' },
      undefined,
      'see [Pasted text #1 +9 lines]',
    ],
    ['the user when a shell follows', 'shell' as const, {}, undefined],
    [
      'an agent, behind what waited for its turn',
      'claude' as const,
      { queued: ['first', 'next'] },
      '\x1b[200~first\nnext\nbegun\x1b[201~',
    ],
  ])('what stands in the input line goes through a restart to %s', async (_, agent, draft, given, told = 'begun') => {
    const { bridge, pane, view, reach } = await startAgent({
      bridge: { ...live(), paneDraft: async () => ({ text: 'begun', shown: '', ...draft }) },
      shown: false,
    })
    await reach('ready')
    pane.agent = agent
    respawnPane('p1')
    await pass()
    await exit(0)
    await pass()
    expect(vi.mocked(bridge.ptyInput!).mock.lastCall?.[1]).toBe(given)
    expect(view().refused.map(({ text }) => text)).toEqual(given ? [] : [told])
  })

  test.each([
    ['the application puts into the line', typeIntoPane],
    ['was dragged there', (paneId: string, text: string) => inputDrops.get(paneId)?.drop(text)],
    [
      'is the path of a file dropped there',
      (paneId: string, path: string) => {
        const dataTransfer = { types: ['Files'], files: [new File([], path.trim())], getData: () => '' }
        inputDrops.get(paneId)?.host.dispatchEvent(Object.assign(new Event('drop'), { dataTransfer }))
      },
    ],
  ])('a text that %s answers no question', async (_, give) => {
    const pathForFile = ({ name }: File) => name
    const { bridge, type, view, reach } = await startAgent({
      pane: { agent: 'codex' },
      bridge: { ...live(), pathForFile },
    })
    await reach('ready')
    await reach('asking')
    useAgentStatusStore.getState().apply({ paneId: 'p1', status: 'waiting', event: 'PermissionRequest', ts: 1 })
    give('p1', '/a.txt ')
    await pass(20)
    expect(view().sleep).toMatchObject({ state: 'asking', isDraft: true })
    type('y')
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'y')
    await reach('ready')
    expect(vi.mocked(bridge.ptyInput!).mock.calls.slice(1)).toEqual([['p1', '/a.txt ']])
    expect(view().sleep).toBeNull()
  })

  test.each([
    ['a shell', 'as one paste', 'shell', '\x1b[?2004h', '\x1b[200~раз\nдва\x1b[201~'],
    ['a shell', 'in one line where it would run each', 'shell', '', 'раз два'],
    ['an agent', 'as one paste', 'claude', '\x1b[?2004h', '\x1b[200~раз\nдва\x1b[201~'],
    ['the shell that an agent has left', 'in one line too', 'claude', '\x1b[?2004h\x1b[?2004l', 'раз два'],
  ] as const)('%s gets a dragged text of several lines %s', async (_, _how, agent, mode, given) => {
    const { bridge } = await open({ pane: { agent }, bridge: live() })
    await print(`${mode}$ `, 101)
    inputDrops.get('p1')?.drop('раз\nдва')
    await pass(20)
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', given)
  })

  test('a line that is begun while the agent starts comes behind what the application has it go on with', async () => {
    const answers: ((stage: StartStage) => void)[] = []
    const paneStartStage = vi.fn(() => new Promise<StartStage>((resolve) => answers.push(resolve)))
    const { bridge, type } = await open({ pane: { agent: 'claude' }, bridge: { paneStartStage } })
    type('half')
    answers[0]?.('ready')
    await pass(20)
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    expect(paneStartStage).toHaveBeenLastCalledWith('p1', 'starting', true)
    answers[1]?.('ready')
    await pass(20)
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'half')
  })

  test('a line that waits for another Enter is only a draft for a program that the application starts', async () => {
    const { bridge, type, reach } = await startAgent()
    type('fix it\r')
    await exit(1)
    vi.setSystemTime(Date.now() + 3_600_000)
    wakeSleepingPane('p1')
    await reach('ready')
    expect(bridge.paneSubmit).not.toHaveBeenCalled()
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
  })

  test('a program that was put to sleep while it started is started again', async () => {
    const { bridge, type, reach } = await startAgent()
    type('fix it')
    Object.assign(yelto, { ptyHas: () => new Promise((resolve) => setTimeout(resolve, 40, false)) })
    usePaneRuntimeStore.getState().noteAsleep('p1')
    await reach('ready')
    expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
    const [, started] = vi.mocked(bridge.ptySpawn).mock.invocationCallOrder
    const [typed] = vi.mocked(bridge.ptyInput).mock.invocationCallOrder
    expect(typed).toBeGreaterThan(started!)
  })

  test('what was sent to an agent is no command of the shell that the pane gets instead', async () => {
    const { bridge, pane, type, view, reach } = await startAgent({ bridge: live() })
    type('rm old files\r')
    pane.agent = 'shell'
    respawnPane('p1')
    await exit(0)
    await reach('ready')
    expect([bridge.ptyInput, bridge.paneSubmit].map((call) => vi.mocked(call!).mock.calls)).toEqual([[], []])
    expect(view().refused).toMatchObject([{ text: 'rm old files' }])
  })

  test('what is typed before the pane knows its program waits for that, unchanged', async () => {
    const agent = openTestPane({ pane: { agent: 'claude' } })
    agent.type('early')
    expect(agent.bridge.ptyInput).not.toHaveBeenCalled()
    await pass()
    expect(agent.bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'early')
    agent.terminal.close()
    const shell = openTestPane({ bridge: live() })
    closing.push(shell.terminal.close)
    shell.type('\x1b[A')
    expect(shell.bridge.ptyInput).not.toHaveBeenCalled()
    await pass()
    expect(shell.bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', '\x1b[A')
  })

  test('a question gets the keys of him who has turned to it, and nothing that was typed before', async () => {
    const { bridge, type, reach } = await startAgent()
    type('fix')
    await reach('asking')
    type(' it\r')
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    await pass(800)
    type('\x1b[B')
    type('\r')
    expect(vi.mocked(bridge.ptyInput!).mock.calls).toEqual([
      ['p1', '\x1b[B'],
      ['p1', '\r'],
    ])
    await reach('starting')
    type('next')
    await reach('ready')
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    expect(bridge.ptyInput).toHaveBeenLastCalledWith('p1', 'next')
  })

  test('a question of OpenCode that cuts in on a sentence is not answered by its rest, which follows in the input line', async () => {
    const { bridge, type, view, reach } = await startAgent({
      pane: { agent: 'custom', customCommand: 'opencode' },
      bridge: live(),
    })
    const turns = async (status: 'working' | 'waiting', stage: StartStage) => {
      useAgentStatusStore.getState().apply({ paneId: 'p1', status, event: 'OpencodePlugin', ts: 1 })
      await reach(stage)
    }
    const given = () =>
      vi
        .mocked(bridge.ptyInput!)
        .mock.calls.splice(0)
        .map(([, data]) => data)
    await reach('ready')
    type('fix the te')
    await turns('waiting', 'asking')
    for (const key of ['s', 't', 's', '\r']) type(key)
    await pass(20)
    expect([given(), view().sleep]).toEqual([['fix the te'], { state: 'asking', preview: 'sts', isDraft: true }])
    type('\x1b')
    expect(given()).toEqual(['\x1b'])
    await pass(800)
    type('2')
    // The next question takes the place of the answered one.
    await turns('working', 'asking')
    await turns('waiting', 'asking')
    type('\r')
    expect(given()).toEqual(['2', '\r'])
    await turns('working', 'ready')
    expect([given(), view().sleep]).toEqual([['sts'], null])

    // Who has read it answers at once.
    await turns('waiting', 'asking')
    await pass(800)
    for (const key of ['\x1b[B', '\r']) type(key)
    expect(given()).toEqual(['\x1b[B', '\r'])

    // The next program sends nothing of it either.
    await turns('working', 'ready')
    type('and the do')
    await turns('waiting', 'asking')
    type('cs\r')
    respawnPane('p1', { byUser: true })
    await pass()
    await exit(0)
    await reach('ready')
    expect(given().at(-1)).toBe('cs')
    expect(bridge.paneSubmit).not.toHaveBeenCalled()
  })

  test('a shell in the place of the program gets nothing of it, and the user can read it', async () => {
    const { bridge, type, view, reach } = await startAgent()
    type('rm -r old\rdraft')
    await reach('ended')
    expect([bridge.ptyInput, bridge.paneSubmit].map((call) => vi.mocked(call!).mock.calls)).toEqual([[], []])
    expect(view().refused.map(({ text }) => text)).toEqual(['rm -r old', 'draft'])
    type('ls')
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'ls')
  })

  test('a line that is still on its way when its program ends is not overtaken by the next one', async () => {
    let answer = (_: { ok: true }) => {}
    const paneSubmit = () => new Promise<{ ok: true }>((resolve) => (answer = resolve))
    const { bridge, type, reach } = await startAgent({ bridge: { paneSubmit } })
    type('one\r')
    await reach('ready')
    await exit(1)
    wakeSleepingPane('p1')
    type('two')
    await pass(50)
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    answer({ ok: true })
    await pass(50)
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'two')
  })

  test('what no program took can be read until the user closes it, in whichever view', async () => {
    const { type, terminal, reach } = await startAgent()
    type('long thought\r')
    await reach('ended')
    terminal.close()
    const next = await open({ pane: { agent: 'claude' }, bridge: live() })
    expect(next.view().refused).toMatchObject([{ text: 'long thought' }])
    expect(await unsentText('p1')).toBe('long thought')
    next.terminal.closeRefused()
    expect(await unsentText('p1')).toBe('')
    next.terminal.close()
    expect((await open({ pane: { agent: 'claude' }, bridge: live() })).view().refused).toEqual([])
  })

  test('a pane that fell asleep over a question keeps what was typed', async () => {
    const { bridge, type, view, reach } = await startAgent()
    type('fix it')
    await reach('asking')
    usePaneRuntimeStore.getState().noteAsleep('p1')
    expect(view().sleep).toEqual({ state: 'asleep', preview: 'fix it' })
    type('\r')
    await reach('ready')
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
  })

  test('Ctrl+C takes back what was typed, then breaks the start off', async () => {
    const { bridge, type, view } = await startAgent()
    type('oops\r')
    type('\x03')
    expect([view().sleep, vi.mocked(bridge.ptyInput!).mock.calls]).toEqual([null, []])
    type('\x03')
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', '\x03')
  })

  test('a restart takes what is typed while the old program ends, and a new view goes on', async () => {
    const { bridge, type, terminal, reach } = await startAgent({ bridge: live() })
    await reach('ready')
    keepDraft('p1', 'begun ')
    respawnPane('p1')
    type('for the next')
    await reach('starting')
    expect(bridge.ptySpawn).not.toHaveBeenCalled()
    await exit(0)
    expect(bridge.ptySpawn).toHaveBeenCalledOnce()
    terminal.close()
    const next = await startAgent({ bridge: live() })
    next.type(' one')
    await next.reach('ready')
    expect(next.bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'begun for the next one')
  })

  test('the wheel types nothing into a program that is only starting', async () => {
    const { bridge, turnWheel, reach } = await startAgent({ bridge: live() })
    await reach('ready')
    await print('\x1b[?1049h', 101)
    turnWheel(-2)
    expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', '\x1b[A\x1b[A')
    respawnPane('p1')
    await reach('starting')
    turnWheel(-2)
    await exit(0)
    turnWheel(-2)
    expect(bridge.ptyInput).toHaveBeenCalledOnce()
  })

  test('a restart keeps what is typed for the new program from the question and the start of the old one', async () => {
    const { bridge, type, reach } = await startAgent({ bridge: live() })
    useAgentStatusStore.getState().apply({ paneId: 'p1', status: 'waiting', event: 'PermissionRequest', ts: 1 })
    respawnPane('p1')
    await pass(800)
    for (const key of ['g', 'o', '\r', '\x1b[B', '\x03', 'g', 'o', '\r']) type(key)
    await reach('ready')
    expect([bridge.ptyInput, bridge.paneSubmit].map((call) => vi.mocked(call!).mock.calls)).toEqual([[], []])
    useAgentStatusStore.getState().apply({ paneId: 'p1', status: 'idle', event: 'Stop', ts: 2 })
    await exit(0)
    await pass()
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'go')
  })

  test('a restart that the opening view overtakes still ends in a program with the keyboard', async () => {
    let load: (history: string) => void = () => {}
    const { bridge, type, view, reach } = await startAgent({
      bridge: { scrollbackLoad: () => new Promise((resolve) => (load = resolve)) },
    })
    bridge.ptyHas = vi.fn(() => new Promise<boolean>(() => {}))
    Object.assign(yelto, bridge)
    respawnPane('p1')
    await pass(20)
    load('')
    await reach('ready')
    type('hello')
    expect(bridge.ptySpawn).toHaveBeenCalledOnce()
    expect([vi.mocked(bridge.ptyInput!).mock.calls, view().sleep]).toEqual([[['p1', 'hello']], null])
  })

  test('a command of the user’s own gets every key at once, and nothing of it is shown', async () => {
    const { bridge, type, view } = await startAgent({ pane: { agent: 'custom', customCommand: 'ssh box' } })
    for (const key of ['pass', '\t', '\r']) type(key)
    expect(vi.mocked(bridge.ptyInput!).mock.calls.map(([, data]) => data)).toEqual(['pass', '\t', '\r'])
    expect(view().sleep).toBeNull()
  })

  test('a program that shows something else than its input line gets the keys that are no text', async () => {
    const { bridge, type, reach } = await startAgent()
    const keys = ['\x1b[B', '\x1bOA', '\x1b', '\t', '\x1b[Z', '\r']
    for (const key of keys) type(key)
    expect(bridge.ptyInput).not.toHaveBeenCalled()
    await reach('drawing')
    for (const key of [...keys, 'f', 'i', 'x', '\r', '\r']) type(key)
    expect(vi.mocked(bridge.ptyInput!).mock.calls.map(([, data]) => data)).toEqual(keys)
    await reach('ready')
    expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix')
  })

  describe('a line whose view went before the program took it', () => {
    async function leaveLine() {
      const { type, terminal } = await startAgent()
      type('fix it\r')
      terminal.close()
    }

    test('is sent once the view is back, though the program is up by then', async () => {
      await leaveLine()
      const { bridge } = await open({ pane: { agent: 'claude' }, bridge: live() })
      expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    })

    test('is only a draft after a long time', async () => {
      await leaveLine()
      vi.setSystemTime(Date.now() + 3_600_000)
      const { bridge } = await open({ pane: { agent: 'claude' } })
      expect(bridge.paneSubmit).not.toHaveBeenCalled()
      expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    })

    test('waits for another Enter when the program has ended', async () => {
      await leaveLine()
      usePaneRuntimeStore.getState().noteExit('p1', { exitCode: 0 })
      expect((await open({ pane: { agent: 'claude' } })).view().heldPreview).toBe('fix it')
    })

    test('is only a draft when it waited for another Enter, however soon the view is back', async () => {
      const { type, terminal } = await startAgent()
      type('fix it\r')
      await exit(1)
      vi.setSystemTime(Date.now() + 3_600_000)
      terminal.close()
      usePaneRuntimeStore.setState({ exited: {} })
      const { bridge } = await open({ pane: { agent: 'claude' } })
      expect(bridge.paneSubmit).not.toHaveBeenCalled()
      expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    })

    test.each(['before', 'after'])('comes back when the program refuses it %s the view is back', async (when) => {
      let refuse: (answer: { ok: false; reason: string }) => void = () => {}
      const paneSubmit = () => new Promise<{ ok: false; reason: string }>((resolve) => (refuse = resolve))
      const { type, terminal, reach } = await startAgent({ bridge: { paneSubmit } })
      type('fix it\r')
      await reach('ready')
      terminal.close()
      if (when === 'before') refuse({ ok: false, reason: 'открыт список' })
      await pass()
      const { bridge } = await open({ pane: { agent: 'claude' }, bridge: live() })
      refuse({ ok: false, reason: 'открыт список' })
      await pass()
      expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    })

    test('is known to the other windows when its own closes', async () => {
      const known = vi.fn()
      const ends = [shareLeftInput(), shareValues('left-input', known).end]
      const { type } = await startAgent()
      type('fix it\r')
      dispatchEvent(new Event('pagehide'))
      const left = expect.objectContaining({ typed: expect.objectContaining({ submitted: ['fix it'] }) })
      await vi.waitFor(() => expect(known).toHaveBeenCalledWith('p1', left))
      for (const end of ends) end()
    })

    test('is not given to the program by a page that has left it to the next one, unless it stays', async () => {
      const { bridge, type, reach } = await startAgent()
      type('fix it\r')
      dispatchEvent(new Event('pagehide'))
      await reach('ready')
      expect(bridge.paneSubmit).not.toHaveBeenCalled()
      await pass(5000)
      expect(bridge.paneSubmit).toHaveBeenCalledExactlyOnceWith('p1', 'fix it')
    })

    test('is left once, though the program that it waits for comes while the page closes', async () => {
      const left = new Map<string, unknown>()
      const ends = [shareLeftInput(), shareValues('left-input', (key, value) => void left.set(key, value)).end]
      const { bridge, type, reach } = await startAgent()
      respawnPane('p1')
      type('fix it\r')
      dispatchEvent(new Event('pagehide'))
      await exit(0)
      await reach('ready')
      dispatchEvent(new Event('pagehide'))
      await vi.waitFor(() => expect(left.get('p1')).toMatchObject({ typed: { draft: '', submitted: ['fix it'] } }))
      expect(left.get('held:p1')).toBeUndefined()
      expect(bridge.ptySpawn).toHaveBeenCalledTimes(2)
      expect(bridge.paneSubmit).not.toHaveBeenCalled()
      for (const end of ends) end()
    })

    test('is taken up by the window that shows the pane already', async () => {
      sessionStorage.clear()
      const other = shareValues<unknown>('left-input', () => {})
      const end = shareLeftInput()
      usePaneRuntimeStore.getState().noteAsleep('p1')
      const { type, view } = await open({ pane: { agent: 'claude' } })
      type('Вход: ')
      other.set('p1', { typed: { draft: 'проверь', submitted: [] }, at: 0, isLater: true })
      await vi.waitFor(() => expect(view().sleep).toEqual({ state: 'asleep', preview: 'Вход: проверь' }))
      end()
      other.end()
    })

    test('outlives the application', async () => {
      sessionStorage.clear()
      const profile = new Map<string, string>()
      const bridge = {
        commonRead: async () => [...profile.values()],
        commonKeep: async (name: string, key: string, value: string | null) =>
          void (value === null ? profile.delete(name + key) : profile.set(name + key, value)),
      }
      Object.assign(yelto, bridge)
      usePaneRuntimeStore.getState().noteAsleep('p1')
      const end = shareLeftInput()
      const { type } = await open({ pane: { agent: 'claude' } })
      type('half a thought')
      dispatchEvent(new Event('pagehide'))
      end()
      expect([...profile]).toEqual([['left-inputp1', expect.stringContaining('half a thought')]])
      for (const name of Object.keys(bridge)) Reflect.deleteProperty(yelto, name)
    })

    test('is kept while the user types, for a page that crashes', async () => {
      const commonKeep = vi.fn(async () => {})
      sessionStorage.clear()
      Object.assign(yelto, { commonRead: async () => [], commonKeep })
      const end = shareLeftInput()
      usePaneRuntimeStore.getState().noteAsleep('p1')
      const { type } = await open({ pane: { agent: 'claude' } })
      type('half a thought')
      await pass(1500)
      const kept = expect.stringContaining('half a thought')
      expect(commonKeep).toHaveBeenCalledExactlyOnceWith('left-input', 'held:p1', kept)
      end()
      for (const name of ['commonRead', 'commonKeep']) Reflect.deleteProperty(yelto, name)
    })

    test.each([
      ['a quit', { 'begun:p1': 'half' }],
      ['a quit, with what waited for the end of a question', { p1: 'lf', 'begun:p1': 'ha' }],
      ['a crash', { 'held:p1': 'half' }],
      ['a crash, with what was left since', { p1: 'lf', 'held:p1': 'ha' }],
    ])('is begun again after %s, behind what the application has the agent go on with', async (_, drafts) => {
      const kept = Object.entries(drafts).map(([key, draft]) => {
        const value = { typed: { draft, submitted: [], forAgent: true }, at: 0 }
        return lastingText(key, { value, at: Date.now(), by: '' })
      })
      sessionStorage.clear()
      Object.assign(yelto, { commonRead: async () => kept, commonKeep: async () => {} })
      const end = shareLeftInput()
      await pass(20)
      const paneStartStage = vi.fn(async () => 'ready' as const)
      const { bridge } = await open({ pane: { agent: 'claude' }, bridge: { paneStartStage } })
      expect(bridge.ptyInput).toHaveBeenCalledExactlyOnceWith('p1', 'half')
      expect(paneStartStage).toHaveBeenLastCalledWith('p1', 'starting', true)
      end()
      for (const name of ['commonRead', 'commonKeep']) Reflect.deleteProperty(yelto, name)
    })

    test('goes with its pane', async () => {
      const { type, terminal } = await startAgent()
      type('fix it\r')
      useStore.setState({ workspaces: [] })
      terminal.close()
      const { bridge } = await open({ pane: { agent: 'claude' } })
      expect([bridge.ptyInput, bridge.paneSubmit].map((call) => vi.mocked(call!).mock.calls)).toEqual([[], []])
    })
  })
})

describe('the start overlay', () => {
  test('of an agent that takes the whole screen stays until something is drawn there', async () => {
    const { view } = await open({ pane: { agent: 'claude' } })
    await print('\x1b[?1049h\x1b[44m    ', 10)
    await pass(60_000)
    expect(view().startingAt).not.toBeNull()
    await print('\x1b[5;5HAsk', 20)
    expect(view().startingAt).toBeNull()
  })

  test('of an agent that drew while its pane was hidden goes once the pane is shown', async () => {
    const { view, terminal } = await open({ pane: { agent: 'claude' }, shown: false })
    await print('\x1b[?1049h', 8)
    terminal.setShown(true)
    await pass(20)
    terminal.setShown(false)
    await print('\x1b[5;5HAsk', 20)
    expect(view().startingAt).not.toBeNull()
    terminal.setShown(true)
    await pass(20)
    expect(view().startingAt).toBeNull()
  })

  test('of a shell goes with the first visible character', async () => {
    const { view } = await open()
    expect(view().startingAt).not.toBeNull()
    await print('\x1b[?2004h ', 9)
    expect(view().startingAt).not.toBeNull()
    await print('$', 10)
    expect(view().startingAt).toBeNull()
  })

  test.each([
    { why: '600 characters', output: 'x'.repeat(600), ends: true },
    { why: 'fewer characters', output: 'x'.repeat(39), ends: false },
    { why: 'quiet after enough characters', output: 'x'.repeat(40), wait: 260, ends: true },
    { why: 'a full-screen program', output: '\x1b[?1049h\x1b[5;5Hx', ends: true },
    {
      why: 'the shell’s line that starts it',
      output: `$ claude ${'x'.repeat(600)}\x1b[?2004l\r\n`,
      wait: 60_000,
      ends: false,
    },
    {
      why: 'the shell that has its line back, behind a short error',
      output: '$ claude -c\x1b[?2004l\r\nNo conversation found\r\n\x1b[?2004h$ ',
      wait: 260,
      ends: true,
    },
    { why: 'a note of the application', output: 'x'.repeat(600), note: true, ends: false },
    { why: 'the agent’s input box', output: '❯ x', ends: true },
    { why: 'a question of its shell', output: '[oh-my-zsh] Would you like to update? [Y/n] ', ends: true },
  ])('of an agent: $why', async ({ output, wait = 0, note, ends }) => {
    const { view } = await open({
      pane: { agent: 'claude' },
    })
    await print(output, note ? undefined : output.length)
    await pass(wait)
    expect(view().startingAt === null).toBe(ends)
  })
})
