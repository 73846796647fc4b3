import headless from '@xterm/headless'
import { describe, expect, test } from 'vitest'
import {
  asWritten,
  resizeForFullRepaint,
  resizeTerminal,
  shellAsks,
  tagSnapshotSize,
  untagSnapshot,
  wholeDraft,
  withPastes,
} from './index.ts'

const tag = (size: string) => `\x1b]7787;size=${size}\x07`

test.each([
  { text: `${tag('80x24')}body`, size: { cols: 80, rows: 24 }, body: 'body' },
  { text: `${tag('1x5')}body`, size: undefined, body: 'body' },
  { text: `${tag('12345x5')}body`, size: undefined, body: `${tag('12345x5')}body` },
  { text: `x${tag('80x24')}`, size: undefined, body: `x${tag('80x24')}` },
])('the size tag of $text', ({ text, size, body }) => {
  expect(untagSnapshot(text)).toEqual({ size, body })
})

test('a text never carries two tags', () => {
  expect(tagSnapshotSize(`${tag('80x24')}body`, 100, 30)).toBe(`${tag('100x30')}body`)
})

test.each([
  ['[oh-my-zsh] Would you like to update? [Y/n] ', true],
  ['Ignore insecure directories and continue [y] or abort compinit [n]? ', true],
  ['--- Type one of the keys in parentheses --- ', true],
  ["Enter passphrase for key '/home/anna/.ssh/id_ed25519': ", true],
  ['[sudo] пароль для anna: ***', true],
  ['Are you sure you want to continue connecting (yes/no/[fingerprint])? ye', true],
  ['Continue? (y/n)\r\nn', true],
  ['Continue? (y/n) n\r\n', false],
  ['Continue? [y/n] nbash-3.2$ ', false],
  ['➜  shop git:(yes/no-answers) ✗ ', false],
  ['anna@mac ~/password ❯ ', false],
  ['anna@mac ~/shop (y) % ', false],
  ['~/shop:', false],
  ['~/password-store: ', false],
  ['', false],
])('what a shell shows before its command, %j, is a question: %s', (row, isQuestion) => {
  expect(shellAsks(row)).toBe(isQuestion)
})

test.each([
  ['[Image #1] почини', '/p/1.png почини', '/p/1.png почини'],
  ['вот[Image #3] [Image #4] /w/l.png', 'вот/p/1.png "/a b/2.jpg" /w/l.png', 'вот/p/1.png "/a b/2.jpg" /w/l.png'],
  ['[Image #2] новое', 'C:\\p\\1.png староеC:\\p\\2.png новое', 'C:\\p\\2.png новое'],
  ['[Image #1] и [Image #2]', '/p/2.png', '[Image #1] и /p/2.png '],
  ['[Image #1], почини', '/p/1.png, почини', '/p/1.png , почини'],
  ['[Image #1] почини', '', '[Image #1] почини'],
])('a rearranged prompt that shows %j, of which the keys tell %j, keeps its pictures', (shown, text, whole) => {
  expect(wholeDraft({ shown, text })).toBe(whole)
})

test.each([
  ['[Pasted text #2 +2 lines] и [Pasted text #3 +1 lines]', 'b\nb\nb и c\nc'],
  ['[Pasted ~2\nlines] [Pasted ~1 lines]', 'c\nc long line'],
  ['[Pasted Content 5 chars][Pasted Content 5 chars] #2', 'a\na\nab\nb\nb'],
  ['[Pasted text #4], [Pasted text #1 +9 lines]', 'long line, [Pasted text #1 +9 lines]'],
  ['[Pasted text #4] and the long new line', 'other text and the long new line'],
  ['[...Truncated text #1 +2 lines...]', '[...Truncated text #1 +2 lines...]'],
])('what is shown as %j has its long pastes in their places', (shown, whole) => {
  expect(withPastes(shown, ['a\na\na', 'b\nb\nb', 'c\nc', 'other text', 'long line', '/p/1.png'])).toBe(whole)
})

test.each([
  [['продолжай'], ['продолжай']],
  [['[Image #1] почему кнопка уехала?'], ['/p/2.png почему кнопка уехала?']],
  [
    ['[Image #1] почему кнопка уехала?', 'да', '[Image #1] почему кнопка уехала?'],
    ['/p/1.png почему кнопка уехала?', 'да', '/p/2.png почему кнопка уехала?'],
  ],
  [
    ['Таблицу users не удаляй, …', 'Таблицу users не удаляй, …'],
    ['Таблицу users\nне удаляй, сделай миграцию', 'Таблицу users\nне удаляй, проверь'],
  ],
  [['[Image #1] что это?'], ['[Image #1] что это?']],
])('prompts that wait and are shown as %j are %j', (shown, whole) => {
  const written = [
    'продолжай',
    'Таблицу users\nне удаляй, сделай миграцию',
    '/p/1.png почему кнопка уехала?',
    'Таблицу users\nне удаляй, проверь',
    '/p/2.png почему кнопка уехала?',
    'продолжай и проверь',
  ]
  expect(asWritten(shown, written)).toEqual(whole)
})

const write = (term: headless.Terminal, text: string) => new Promise<void>((done) => term.write(text, done))
const shown = ({ buffer: { normal }, rows }: headless.Terminal) =>
  Array.from({ length: rows }, (_, row) => normal.getLine(normal.baseY + row)?.translateToString(true) ?? '')

describe('a screen with history above', () => {
  const LONG = 'a command that needs two rows of a narrow pane'
  const screen = ['$ first', LONG, 'its output', '$ ']
  const narrow = ['$ first', 'a command that needs two rows ', 'of a narrow pane', 'its output', '$ ']
  /** The rest of the screen is blank. */
  const blank = (rows: string[], count: number) => [...rows, ...Array<string>(count - rows.length).fill('')]

  test.each([
    { name: 'takes the rows of narrower lines from the blank ones below', to: [30, 10], shows: blank(narrow, 10) },
    { name: 'keeps its top line when it becomes lower too', to: [30, 6], shows: blank(narrow, 6) },
    { name: 'moves up by what has no room', to: [30, 4], shows: narrow.slice(1) },
    { name: 'gets blank rows as it grows', to: [30, 14], shows: blank(narrow, 14) },
    { name: 'gives the rows of wider lines back below', from: 30, to: [60, 10], shows: blank(screen, 10) },
    {
      name: 'does the same behind a full-screen program',
      behind: '\x1b[?1049h',
      to: [30, 10],
      shows: blank(narrow, 10),
    },
    { name: 'does the same with a full history', old: 60, to: [30, 10], shows: blank(narrow, 10) },
    { name: 'does so as it grows with a full history', old: 60, from: 30, to: [60, 14], shows: blank(screen, 14) },
  ])('$name', async ({ from = 60, to: [cols = 0, rows = 0], behind = '', old = 20, shows }) => {
    const term = new headless.Terminal({ cols: from, rows: 10, scrollback: 40, allowProposedApi: true })
    await write(term, `${'old\r\n'.repeat(old)}\x1b[10;1H${'\n'.repeat(10)}\x1b[H${screen.join('\r\n')}${behind}`)
    resizeTerminal(term, cols, rows)
    expect(shown(term)).toEqual(shows)
    await write(term, behind ? '\x1b[?1049lls' : 'ls')
    expect(shown(term).filter(Boolean).at(-1)).toBe('$ ls')
  })

  test.each([
    { name: 'resizeTerminal', resize: resizeTerminal },
    { name: 'resizeForFullRepaint', resize: resizeForFullRepaint },
  ])('stays as it is when a full history has no room for its own narrower lines ($name)', async ({ resize }) => {
    const term = new headless.Terminal({ cols: 60, rows: 10, scrollback: 40, allowProposedApi: true })
    const old = `${'old\r\n'.repeat(4)}${LONG}\r\n`
    await write(term, `${old.repeat(12)}\x1b[10;1H${'\n'.repeat(10)}\x1b[H${screen.join('\r\n')}`)
    resize(term, 30, 10)
    await write(term, 'ls')
    expect(shown(term)).toEqual(blank([...narrow.slice(0, -1), '$ ls'], 10))
  })

  test('grows into the history where it is full', async () => {
    const term = new headless.Terminal({ cols: 60, rows: 4, allowProposedApi: true })
    await write(term, `old\r\n${screen.join('\r\n')}`)
    resizeTerminal(term, 60, 5)
    expect(shown(term)).toEqual(['old', ...screen])
  })
})

test('one line that fills the whole history is resized too', async () => {
  const term = new headless.Terminal({ cols: 20, rows: 4, scrollback: 10, allowProposedApi: true })
  await write(term, `${'x'.repeat(1000)}\x1b[1K\x1b[2A`)
  resizeTerminal(term, 20, 5)
  expect(shown(term).join('')).toContain('x'.repeat(60))
})

test('what a full-screen program had beyond the new width is in no text, and does not come back', async () => {
  const term = new headless.Terminal({ cols: 20, rows: 3, allowProposedApi: true })
  await write(term, `\x1b[?1049h\x1b[H${'─'.repeat(20)}\r\n${'─'.repeat(20)}`)
  const row = () => term.buffer.active.getLine(1)?.translateToString(true)
  resizeTerminal(term, 10, 3)
  await write(term, '\x1b[2;1H\x1b[2Kshort')
  expect(row()).toBe('short')
  resizeForFullRepaint(term, 20, 3)
  expect(row()).toBe('short')
})

test('a full-screen program keeps its screen and no history, however its pane was resized before', () => {
  const term = new headless.Terminal({ cols: 80, rows: 30, scrollback: 200, allowProposedApi: true })
  const { _core: core } = term as unknown as { _core: { writeSync(text: string): void } }
  resizeTerminal(term, 80, 20)
  core.writeSync(`\x1b[?1049h${'scrolls\r\n'.repeat(40)}\x1b[5;3H`)
  for (const rows of [22, 24]) {
    resizeTerminal(term, 80, rows)
    const lines = Array.from({ length: rows }, (_, row) => `row ${row}`)
    core.writeSync(lines.map((line, row) => `\x1b[${row + 1};1H\x1b[K${line}`).join(''))
    const { active } = term.buffer
    expect([active.baseY, active.length]).toEqual([0, rows])
    expect(lines.map((_, row) => active.getLine(row)?.translateToString(true))).toEqual(lines)
  }
})

describe('a program that redraws its screen after each resize', () => {
  const OLD = Array.from({ length: 30 }, (_, line) => `old ${line}`)
  const conversation = (length: number) => Array.from({ length }, (_, line) => `line ${line}`)
  /** As Claude Code does it: every row is erased, then the end of the conversation drawn, with a blank row below. */
  const frame = (lines: string[], rows: number) =>
    `\x1b[H${'\x1b[2K\x1b[1B'.repeat(rows)}\x1b[H${lines.slice(1 - rows).join('\r\n')}\x1b[2A`
  const SIZES = [30, 20, 30, 12, 30].map((rows) => [80, rows] as const)

  test.each([
    { length: 50, windowsPty: {} },
    { length: 50, windowsPty: { backend: 'conpty' as const, buildNumber: 22621 } },
    { length: 10, windowsPty: {} },
  ])('leaves each of $length lines once, and the older history whole ($windowsPty)', async ({ length, windowsPty }) => {
    const lines = conversation(length)
    const term = new headless.Terminal({ cols: 80, rows: 20, allowProposedApi: true, windowsPty })
    await write(term, `${OLD.join('\r\n')}${'\r\n'.repeat(20)}\x1b[H${lines.join('\r\n')}\r\n\x1b[3A`)
    for (const [cols, rows] of SIZES) {
      resizeForFullRepaint(term, cols, rows)
      await write(term, frame(lines, rows))
    }
    const { active } = term.buffer
    const all = Array.from({ length: active.length }, (_, row) => active.getLine(row)?.translateToString(true))
    expect(all.filter(Boolean)).toEqual([...OLD, ...lines])
    expect(term.options.windowsPty).toEqual(windowsPty)
  })

  test('and could not be started leaves the message and the prompt on a smaller screen', async () => {
    const term = new headless.Terminal({ cols: 80, rows: 30, allowProposedApi: true })
    await write(term, 'claude: command not found\r\n$ ')
    resizeForFullRepaint(term, 80, 12)
    await write(term, 'ls')
    expect(shown(term).slice(0, 2)).toEqual(['claude: command not found', '$ ls'])
  })

  test('and has ended leaves the output above a typed line of several rows, which the shell then redraws', async () => {
    const term = new headless.Terminal({ cols: 20, rows: 10, allowProposedApi: true })
    const typed = '$ echo some words that fill a row'
    await write(term, `result 1\r\nresult 2\r\n${typed}`)
    resizeForFullRepaint(term, 40, 10)
    await write(term, `\r\x1b[K\x1b[A${typed}`)
    expect(shown(term).filter(Boolean)).toEqual(['result 1', 'result 2', typed])
  })
})
