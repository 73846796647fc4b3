import headless from '@xterm/headless'
import type { Terminal } from '@xterm/xterm'
import { describe, expect, test, vi } from 'vitest'
import { detectInputRegion, gridOf } from '#shared/programs/input-box'
import { emptyTyped, feedTyped, typedPreview, wakesPane } from '#shared/programs/terminals'
import { arrowsInBox, clickDistance, sceneOf } from './click-cursor.ts'
import { HiddenOutput } from './hidden-output.ts'
import { type KeyScene, keyAction } from './keys.ts'
import { overlapLength } from './overlap.ts'
import { PasteDedup, TerminalClipboardQueue, wrapPaste } from './paste.ts'
import { quotePath } from './path-quoting.ts'
import { isBinaryReport, isMouseReport, isTerminalReport, visibleChars } from './terminal-data.ts'

test.each([
  { data: '\x1b[<0;10;5M', mouse: true, report: true },
  { data: '\x1b[M !!\x1b[<35;1;1m', mouse: true, report: true },
  { data: '\x1b[I\x1b[12;40R\x1b[?1;2c\x1bP>|x\x1b\\', mouse: false, report: true },
  { data: '\x1b[<0;10;5Mx', mouse: false, report: false },
  { data: '\x1b[A', mouse: false, report: false },
  { data: 'x', mouse: false, report: false },
])('$data as a report of the widget', ({ data, mouse, report }) => {
  expect([isMouseReport(data), isTerminalReport(data)]).toEqual([mouse, report])
})

test.each([
  { name: 'an old mouse report from column 96', data: '\x1b[M \x80!', binary: true },
  { name: 'one from row 223', data: '\x1b[M !\xff', binary: true },
  { name: 'one from column 95', data: '\x1b[M \x7f!', binary: false },
  { name: 'a letter with an accent', data: 'é', binary: false },
  { name: 'the same with Alt', data: '\x1bé', binary: false },
])('whether $name goes as bytes', ({ data, binary }) => expect(isBinaryReport(data)).toBe(binary))

test('only what leaves a mark on the screen counts as visible', () => {
  expect(visibleChars('\x1b]0;title\x07\x1b[1;31mab c\x1b[0m\x1b7\r\n\x1b]2;cut off')).toBe(3)
})

describe('input typed without a program', () => {
  test.each([
    { typed: 'ab\\\rc', draft: 'ab\nc', submitted: [] },
    { typed: 'ab\r  \rc', draft: 'c', submitted: ['ab'] },
    { typed: '\x1b[200~a\r\nb\x1b[201~', draft: 'a\nb', submitted: [] },
    { typed: 'ab\x1bOA\x1b\rc', draft: 'ab\nc', submitted: [] },
    { typed: 'а🙂в\x1b[D\x1b[D\x1bOD\x1b[Cб\x1b[3~', draft: 'абв', behind: 1, submitted: [] },
    { typed: 'bc\x1b[Ha\x1b[200~\tx\x1b[201~\x1b[Fd\re', draft: 'e', submitted: ['a\txbcd'] },
    { typed: 'ab\x1b[Dx\r', draft: '', submitted: ['axb'] },
    { typed: 'a😀\x7f', draft: 'a', submitted: [] },
    { typed: 'one two \x17', draft: 'one ', submitted: [] },
    { typed: 'one\x15two', draft: 'two', submitted: [] },
  ])('$typed', ({ typed, ...state }) => {
    expect(feedTyped(emptyTyped(), typed)).toEqual(state)
  })

  test('a word behind a long text without blanks is deleted at once', () => {
    const long = `${'x'.repeat(400_000)} `
    expect(feedTyped(emptyTyped(), `${long}word\x17`).draft === long).toBe(true)
  })

  test('a long text whose line ends are Enter keys is taken at once, and the state before it stays', () => {
    const before = emptyTyped()
    expect(feedTyped(before, 'x\r'.repeat(200_000)).submitted).toHaveLength(200_000)
    expect(before).toEqual(emptyTyped())
  })

  test.each([
    ['\x1b[200~\x1b[201~', false],
    ['\r', false],
    ['\x1b[1;5A', false],
    ['\x03', false],
    [' ', true],
    ['\x1b[200~x\x1b[201~', true],
  ])('%j wakes: %s', (data, wakes) => {
    expect(wakesPane(data)).toBe(wakes)
  })

  test('the preview keeps the end, where the user types', () => {
    expect(typedPreview({ submitted: ['one', ' '], draft: 'two\n three' })).toBe('one ⏎ two three')
    expect(typedPreview({ submitted: [], draft: `${'a'.repeat(41)}${'b'.repeat(59)}` })).toBe(`…${'b'.repeat(59)}`)
  })
})

test('hidden output gives way to a question split over two batches, and to its bound', () => {
  const output = new HiddenOutput(10)
  expect(output.push('ab\x1b[')).toBe(true)
  expect(output.push('6n')).toBe(false)
  expect(output.take()).toBe('ab\x1b[6n')
  expect(output.pending).toBe(false)
  output.push('x'.repeat(24))
  output.take()
  expect([output.push('12345'), output.push('67890'), output.push('!')]).toEqual([true, true, false])
})

test.each([
  ['one two', 'two three', 3],
  ['aaaa', 'aaab', 3],
  ['abcab', 'abcabc', 5],
  ['abc', 'xyz', 0],
  ['', 'abc', 0],
])('%j and %j share %i characters', (before, after, shared) => {
  expect(overlapLength(before, after)).toBe(shared)
})

describe('pastes', () => {
  test.each([
    ['one line', 'one line'],
    ['a\nb\x1b[201~c', '\x1b[200~a\nb[201~c\x1b[201~'],
    ['run\r', '\x1b[200~run\r\x1b[201~'],
    ['\x1b\x00\x9b', ''],
  ])('%j is typed as %j', (text, typed) => {
    expect(wrapPaste(text)).toBe(typed)
  })

  test.each([
    { text: 'some\ntext', at: 2000, own: true },
    { text: 'some\ntext', at: 2001, own: false },
    { text: 'ome', at: 1, own: true },
    { text: 'om', at: 1, own: false },
  ])('$text after $at ms is the pane’s own: $own', ({ text, at, own }) => {
    const dedup = new PasteDedup()
    dedup.note('some\r\ntext', 0)
    expect(dedup.isDuplicate(text, at)).toBe(own)
  })

  test('clipboard actions wait for each other, also after a failure', async () => {
    const failed = vi.fn()
    const done: string[] = []
    const queue = new TerminalClipboardQueue(failed)
    queue.run(async () => {
      await Promise.resolve()
      done.push('slow')
      throw new Error('no clipboard')
    })
    await new Promise<void>((resolve) => queue.run(() => resolve(void done.push('next'))))
    expect(done).toEqual(['slow', 'next'])
    expect(failed).toHaveBeenCalledOnce()
  })
})

test.each([
  { path: '/a/b.txt', posix: '/a/b.txt', other: '/a/b.txt' },
  { path: '/a b.txt', posix: '"/a b.txt"', other: '"/a b.txt"' },
  { path: 'x $(touch pwned) y.txt', posix: "'x $(touch pwned) y.txt'", other: '"x $(touch pwned) y.txt"' },
  { path: "it's `id`", posix: "'it'\\''s `id`'", other: '"it\'s `id`"' },
  { path: "a\\';id;#", posix: "'a'\\\\''\\'';id;#'", other: '"a\\\';id;#"' },
  { path: 'a*b', posix: "'a*b'", other: 'a*b' },
  { path: "a\nrm 'b'", posix: "$'a\\u000arm \\u0027b\\u0027'", other: "$'a\\u000arm \\u0027b\\u0027'" },
])('the dropped path $path', ({ path, posix, other }) => {
  expect([quotePath(path, true), quotePath(path, false)]).toEqual([posix, other])
})

describe('keys', () => {
  const press = (keys: string, more: Partial<KeyboardEvent> = {}) => {
    const parts = keys.split('+')
    const key = parts.pop() || '+'
    return {
      type: 'keydown',
      key: key === 'Space' ? ' ' : key,
      code: /^[a-z]$/.test(key) ? `Key${key.toUpperCase()}` : '',
      ctrlKey: parts.includes('Ctrl'),
      altKey: parts.includes('Alt'),
      shiftKey: parts.includes('Shift'),
      metaKey: parts.includes('Meta'),
      ...more,
    } as KeyboardEvent
  }
  const SCENE: KeyScene = {
    mac: false,
    agent: 'claude',
    harness: 'claude',
    composing: false,
    hasSelection: () => false,
    hasInputLine: () => true,
    inProgram: () => false,
    isForMainWindow: () => false,
    eraseSelection: () => '',
  }
  const shell = { agent: 'shell', harness: undefined }
  const selected = { hasSelection: () => true }
  const inBox = { ...selected, eraseSelection: () => '\x7f\x7f' }
  const widget = { do: 'widget' }

  test.each<{ keys: string; more?: Partial<KeyboardEvent>; scene?: Partial<KeyScene>; action: object }>([
    { keys: 'a', action: widget },
    { keys: 'Ctrl+v', more: { type: 'keyup' }, action: widget },
    { keys: 'Ctrl+v', scene: { composing: true }, action: widget },
    { keys: 'Alt+F4', action: { do: 'window' } },
    { keys: 'Alt+ArrowUp', scene: { agent: 'codex' }, action: { do: 'feed', data: '\x1b[1;3A' } },
    { keys: 'Alt+ArrowUp', action: widget },
    { keys: 'Shift+Insert', action: { do: 'paste', source: 'shift-insert' } },
    { keys: 'Ctrl+Space', action: { do: 'type', text: ' ' } },
    { keys: 'Ctrl+Space', scene: { ...shell, inProgram: () => true }, action: widget },
    { keys: 'Shift+Space', action: { do: 'type', text: ' ', counts: true } },
    { keys: 'Shift+Enter', action: { do: 'type', text: '\n' } },
    { keys: 'Shift+Enter', scene: shell, action: widget },
    { keys: 'Ctrl+Enter', action: { do: 'ctrlEnter' } },
    { keys: 'Ctrl+Enter', scene: shell, action: widget },
    { keys: 'Ctrl+Alt+Enter', action: widget },
    { keys: 'x', scene: inBox, action: { do: 'replace', text: 'x', erase: '\x7f\x7f' } },
    { keys: 'Backspace', scene: inBox, action: { do: 'replace', text: '', erase: '\x7f\x7f' } },
    { keys: 'Backspace', scene: selected, action: widget },
    { keys: 'Ctrl+a', action: { do: 'select' } },
    { keys: 'Ctrl+a', scene: { hasInputLine: () => false }, action: widget },
    { keys: 'Ctrl+v', action: { do: 'paste', source: 'ctrl-v' } },
    { keys: 'Ctrl+v', more: { repeat: true }, action: { do: 'nothing' } },
    { keys: 'Ctrl+c', action: widget },
    { keys: 'Ctrl+c', scene: selected, action: { do: 'copy', keep: false } },
    { keys: 'Ctrl+с', more: { code: 'KeyC' }, scene: selected, action: { do: 'copy', keep: false } },
    // On Dvorak, where the places of these two have I and V elsewhere.
    { keys: 'Ctrl+c', more: { code: 'KeyI' }, scene: selected, action: { do: 'copy', keep: false } },
    { keys: 'Ctrl+k', more: { code: 'KeyV' }, action: widget },
    { keys: 'Ctrl+Shift+c', action: { do: 'copy', keep: true } },
    { keys: 'Ctrl+c', scene: { ...selected, mac: true }, action: widget },
    { keys: 'Meta+c', scene: { ...selected, mac: true }, action: { do: 'copy', keep: false } },
    { keys: 'Ctrl+x', action: widget },
    { keys: 'Ctrl+x', scene: inBox, action: { do: 'cut', erase: '\x7f\x7f' } },
    { keys: 'Ctrl+Shift+l', action: { do: 'repaint' } },
    { keys: 'Ctrl+f', action: widget },
    { keys: 'Ctrl+Shift+f', action: { do: 'search' } },
    { keys: 'Meta+f', scene: { mac: true }, action: { do: 'search' } },
    { keys: 'Ctrl+w', action: widget },
    { keys: 'Ctrl+Alt+v', action: widget },
    { keys: 'Ctrl+PageDown', scene: { ...shell, isForMainWindow: () => true, inProgram: () => true }, action: widget },
  ])('$keys $more $scene', ({ keys, more, scene, action }) => {
    expect(keyAction(press(keys, more), { ...SCENE, ...scene })).toEqual(action)
  })
})

describe('a click in the input box', () => {
  const rule = '─'.repeat(20)
  const HALF = '\0'
  const screen = ['output', rule, '> typed text that wr', '  aps over some rows', '  until here', rule, 'hint']
  const scene = (rows: string[], cursor: { col: number; row: number }, wrapped: number[] = []) => ({
    cols: 20,
    rows: rows.length,
    cursor,
    text: (row: number) => rows[row] ?? '',
    isWrapped: (row: number) => wrapped.includes(row),
    isHalf: (row: number, col: number) => rows[row]?.[col] === HALF,
    ink: () => undefined,
  })

  test.each([
    { why: 'two rows down', row: 4, col: 5, move: { delta: 2 * 18 + 5 - 4, box: [2, 4], stride: 18 } },
    { why: 'left of the text', row: 3, col: 0, move: { delta: 18 + 2 - 4 } },
    { why: 'on the cursor', row: 2, col: 4, move: { bail: 'delta' } },
    { why: 'outside', row: 6, col: 4, move: { bail: 'outsideBox' } },
  ])('$why', ({ row, col, move }) => {
    expect(clickDistance(scene(screen, { col: 4, row: 2 }), { col, row })).toMatchObject(move)
  })

  test('the rule that names a session closes the box too', () => {
    const named = screen.with(1, '────────── my-task ─')
    expect(clickDistance(scene(named, { col: 4, row: 2 }), { col: 5, row: 4 })).toMatchObject({ box: [2, 4] })
  })

  test('a wide character is one step', () => {
    const row = `$ a 日${HALF}本${HALF} end`
    expect(clickDistance(scene([row], { col: 12, row: 0 }), { col: 2, row: 0 })).toMatchObject({ delta: -8 })
    expect(clickDistance(scene([row], { col: 2, row: 0 }), { col: 9, row: 0 })).toMatchObject({ delta: 5 })
  })

  test('without a box only wrapped rows belong together', () => {
    const rows = ['$ a long command tha', 't wraps', 'other']
    expect(clickDistance(scene(rows, { col: 3, row: 1 }, [1]), { col: 10, row: 0 })).toMatchObject({ delta: -13 })
    expect(clickDistance(scene(rows, { col: 3, row: 1 }, [1]), { col: 1, row: 2 })).toMatchObject({
      bail: 'rowMismatch',
    })
  })

  /** What a program has written, with its cursor at "‸". */
  async function written(text: string) {
    const term = new headless.Terminal({ cols: 40, rows: 6, allowProposedApi: true })
    await new Promise<void>((done) => term.write(`${text.replace('‸', '\x1b7')}\x1b8`, done))
    return term as unknown as Terminal
  }

  test.each([
    { shell: 'fish', text: '> git st‸\x1b[38;5;240mash drop', col: 12, delta: 0 },
    { shell: 'fish in true colour', text: '> git st‸\x1b[38;2;85;85;85mash drop', col: 12, delta: 0 },
    { shell: 'zsh, from the middle of the line', text: '% git‸ st\x1b[90mash drop', col: 12, delta: 3 },
    { shell: 'zsh with a prompt at the right', text: '% git‸\x1b[90m stash drop\x1b[0m      main', col: 9, delta: 0 },
    { shell: 'zsh, over the edge', text: `% ${'a'.repeat(36)}‸\x1b[90mbcdefgh`, col: 3, row: 1, delta: 0 },
    { shell: 'PowerShell', text: 'PS> git‸\x1b[97;2;3m stash drop', col: 12, delta: 0 },
    { shell: 'PowerShell, over a grey word', text: 'PS> git‸ commit \x1b[90m-m\x1b[0m 日本 "a b"', col: 25, delta: 16 },
    { shell: 'PowerShell, a second grey word', text: 'PS> ls \x1b[90m-File‸ -Force', col: 18, delta: 6 },
    { shell: 'wide characters', text: '% ‸日本\x1b[90m語', col: 7, delta: 2 },
    { shell: 'a line in colours', text: '% ‸\x1b[34mgit\x1b[0m \x1b[36mstash\x1b[0m', col: 8, delta: 6 },
  ])('what is only suggested is not reached: $shell', async ({ text, col, row = 0, delta }) => {
    expect(clickDistance(sceneOf(await written(text)), { col, row }).delta).toBe(delta)
  })

  test.each([
    { what: 'a suggested prompt', text: '❯ ‸\x1b[7mr\x1b[0;2mun the tests', steps: 0 },
    { what: 'a hint behind the text', text: '❯ /mo‸del\x1b[2m [name]', steps: 3 },
    { what: 'typed text', text: '❯ fix‸ the bug', steps: 7 },
  ])('nor in the box of an agent: $what', async ({ text, steps }) => {
    const rule = '─'.repeat(40)
    const term = await written(`${rule}\r\n${text}\x1b[0m\r\n${rule}`)
    const region = detectInputRegion(gridOf(term, 'claude'))!
    expect(arrowsInBox(sceneOf(term), region, 0, { col: 12, row: 1 })).toBe('\x1b[C'.repeat(steps))
  })
})
