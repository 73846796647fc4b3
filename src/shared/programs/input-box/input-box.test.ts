import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { detectInputRegion } from './detect.ts'
import { gridOf } from './grid.ts'
import { clickMoveSeq, eraseSeq, indexAt, regionJoinedText, regionText } from './region.ts'
import type { GridView, InputRegion } from './types.ts'

const COLS = 44

/** Writes a recorded screen, in which "‸" marks the program's cursor, and reads it back as a pane does. */
async function screen(agent: string, rows: string[]): Promise<GridView> {
  // A row to spare: a line that wraps must not scroll the screen.
  const term = new headless.Terminal({ cols: COLS, rows: rows.length + 1, allowProposedApi: true })
  const cursorRow = rows.findIndex((row) => row.includes('‸'))
  const [before = '', after = ''] = rows[cursorRow]!.split('‸')
  const lines = rows.with(cursorRow, `${before}\x1b7${after}`)
  await new Promise<void>((done) => term.write(`${lines.join('\r\n')}\x1b8`, done))
  return { ...gridOf(term, agent), firstY: 0, lastY: rows.length - 1 }
}

/** Programs pass what stands for a long paste or a picture like one letter. */
const lettersOf = (text: string): string[] => text.match(/\[(?:Pasted|Image) [^\]]+\]|[\s\S]/gu) ?? []

/** What the program's input holds after some keys, with "‸" at its cursor. */
function typed(region: InputRegion, text: string, keys: string): string {
  const units = lettersOf(text)
  let at = region.cursorIdx
  for (const key of keys.match(/\x1b\[[CD]|\x7f/g) ?? []) {
    if (key === '\x7f') units.splice(--at, 1)
    else at += key.endsWith('C') ? 1 : -1
  }
  return units.toSpliced(at, 0, '‸').join('')
}

const RULE = '─'.repeat(COLS)

const CLAUDE = [
  '⏺ Готово: тесты проходят.',
  '',
  RULE,
  '❯ почини вход и‸ выход',
  '  потом запусти тесты',
  RULE,
  '  ? for shortcuts',
]

/** The program wrapped the text itself, and the cursor is at its end. */
const CLAUDE_WRAPPED = [RULE, '❯ почини вход, проверь все его состояния', '  потом запусти тесты‸', RULE]

/** Paragraphs and code, with the cursor in the middle. */
const CLAUDE_LONG = [
  RULE,
  '❯ почини вход:',
  '',
  '    if (old) return',
  '  ? что здесь‸ не так',
  '',
  '  потом тесты',
  RULE,
]
const LONG_TEXT = 'почини вход:\n\n  if (old) return\n? что здесь не так\n\nпотом тесты'

const CLAUDE_BOXED = [
  '╭──────────────────────────────────────────╮',
  '│ ❯ add a test for‸ the parser             │',
  '│   and run it                             │',
  '╰──────────────────────────────────────────╯',
]

const CLAUDE_PASTED = [RULE, '❯ почини вход, вот весь лог: [Pasted text', '  #1 +20 lines] и [Image #2] тут‸', RULE]

const CODEX = [
  '• Ran npm test',
  '',
  '› исправь 日本 в‸ заголовке',
  '  и проверь',
  '',
  '  gpt-5.2-codex high · 92% context left',
]

/** The model is another vendor's, and the user has chosen to see the branch below it. */
const CODEX_OTHER_MODEL = [
  '› исправь‸ заголовок',
  '',
  '  и проверь',
  '',
  '  qwen3-coder default · ~/project ·',
  '  main',
  '           ⚠ 3 warnings · f2 to view',
]

/** The user has chosen to see only the branch, and there is none. */
const CODEX_NO_STATUS = ['› исправь‸ заголовок', '', '  и проверь', '']

/** Taller than its place, with lines out of view above and below. */
const CODEX_SCROLLED = [`${'› три'.padEnd(COLS - 1)}↑`, '  четыре‸', `${' '.repeat(COLS - 1)}↓`]

const OPENCODE_EDGE = `  ╹${'▀'.repeat(COLS - 4)}`
const OPENCODE = [
  '  ┃',
  '  ┃  explain this repo‸',
  '  ┃  in two lines',
  '  ┃',
  '  ┃  Build  Claude Opus',
  OPENCODE_EDGE,
  '   tab agents  ctrl+p commands',
]

const OPENCODE_PASTED = [
  '  ┃',
  '  ┃  explain this, the log is here: [',
  '  ┃  Pasted ~100 lines] ‸',
  '  ┃',
  '  ┃  Build  Claude Opus',
  OPENCODE_EDGE,
]

/** A box that is narrower than the terminal, beside what OpenCode tells of the session. */
const OPENCODE_BESIDE = [
  '  ┃                            Context',
  '  ┃  explain the repo           0% used',
  '  ┃  in two‸ lines              $0 spent',
  '  ┃',
  '  ┃  please',
  '  ┃',
  '  ┃  Build  Claude Opus        ~/shop',
  `  ╹${'▀'.repeat(23)}`,
]

/** It wraps behind signs too. */
const OPENCODE_PATH = [
  '  ┃',
  '  ┃  look at src/pages/',
  '  ┃  programs/list.',
  '  ┃  test-programs.ts,',
  '  ┃  then‸',
  '  ┃  src/main/programs.ts',
  '  ┃',
  '  ┃  Build  Claude Opus',
  `  ╹${'▀'.repeat(22)}`,
]

test.each([
  ['claude', CLAUDE, 'почини вход и выход\nпотом запусти тесты', 'почини вход и выход потом запусти тесты'],
  ['claude', CLAUDE_BOXED, 'add a test for the parser\nand run it', 'add a test for the parser and run it'],
  ['claude', CLAUDE_LONG, LONG_TEXT, 'почини вход:   if (old) return ? что здесь не так потом тесты'],
  ['codex', CODEX, 'исправь 日本 в заголовке\nи проверь', 'исправь 日本 в заголовке и проверь'],
  ['codex', CODEX_OTHER_MODEL, 'исправь заголовок\n\nи проверь', 'исправь заголовок и проверь'],
  ['codex', CODEX_NO_STATUS, 'исправь заголовок\n\nи проверь', 'исправь заголовок и проверь'],
  ['codex', CODEX_SCROLLED, 'три\nчетыре', 'три четыре'],
  ['opencode', OPENCODE, 'explain this repo\nin two lines', 'explain this repo in two lines'],
  ['opencode', OPENCODE_BESIDE, 'explain the repo in two lines\n\nplease', 'explain the repo in two lines please'],
  [
    'opencode',
    OPENCODE_PATH,
    'look at src/pages/programs/list.test-programs.ts, then\nsrc/main/programs.ts',
    'look at src/pages/programs/list.test-programs.ts, then src/main/programs.ts',
  ],
  ['shell', ['[me@host src]$ ls -l‸ /tmp'], 'ls -l /tmp', 'ls -l /tmp'],
])('%s: the typed text is found, without its frame', async (agent, rows, text, joined) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  expect(regionText(region, grid, 0, region.total)).toBe(text)
  expect(regionJoinedText(region, grid)).toBe(joined)
  expect(region.agent).toBe(agent !== 'shell')
})

test.each([
  ['claude', CLAUDE, 'вход ', 'почини ‸и выход\nпотом запусти тесты'],
  ['claude', CLAUDE_WRAPPED, 'вход', 'почини ‸, проверь все его состояния потом запусти тесты'],
  ['claude', CLAUDE_BOXED, ' the parser', 'add a test for‸\nand run it'],
  ['claude', CLAUDE_LONG, 'почини ', `‸${LONG_TEXT.replace('почини ', '')}`],
  ['claude', CLAUDE_LONG, '\nпотом', LONG_TEXT.replace('\nпотом', '‸')],
  ['codex', CODEX, '日本 ', 'исправь ‸в заголовке\nи проверь'],
  ['codex', CODEX, 'заголовке\nи ', 'исправь 日本 в ‸проверь'],
  ['opencode', OPENCODE, 'repo\nin', 'explain this ‸ two lines'],
])('%s: cuts a selected part', async (agent, rows, part, left) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  const text = regionText(region, grid, 0, region.total)
  const from = text.indexOf(part)
  expect(typed(region, text, eraseSeq(region, from + part.length, from))).toBe(left)
})

test.each([
  ['claude', CLAUDE_PASTED, 'лог:', '[Pasted', 'почини вход, вот весь ‸[Pasted text #1 +20 lines] и [Image #2] тут'],
  ['claude', CLAUDE_PASTED, '[Pasted', '[Image', 'почини вход, вот весь лог: ‸[Image #2] тут'],
  ['codex', ['› see [Pasted Content 1400 chars]ok‸'], '[Pasted', 'ok', 'see ‸ok'],
  ['opencode', OPENCODE_PASTED, '[', '‸', 'explain this, the log is here: ‸'],
])('%s: one key passes a long paste or a picture, and one deletes it', async (agent, rows, first, behind, left) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  const text = regionText(region, grid, 0, region.total)
  const placeOf = (word: string) => {
    const y = rows.findIndex((row) => row.includes(word))
    return indexAt(region, y, rows[y]!.indexOf(word))
  }
  // The program's cursor is at the end.
  const cursorIdx = lettersOf(text).length
  expect(typed({ ...region, cursorIdx }, text, eraseSeq(region, placeOf(first), placeOf(behind)))).toBe(left)
})

test.each([
  ['claude', [RULE, '❯ чини 日本 😀 вход и 本‸ выход', RULE], 'чини 日本 😀 ‸и 本 выход'],
  ['opencode', ['  ┃', '  ┃  日本 😀 вход и‸', '  ┃', '  ┃  Build', OPENCODE_EDGE], '日本 😀 ‸и'],
  ['shell', ['🚀 ~ $ 日本 😀 вход и‸'], '日本 😀 ‸и'],
])('%s: a word among wide characters is cut where it stands', async (agent, rows, left) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  const word = grid.line(1 % rows.length)!.text.indexOf('вход ')
  const [from, to] = [word, word + 'вход '.length].map((x) => indexAt(region, 1 % rows.length, x))
  expect(regionText(region, grid, from!, to!)).toBe('вход ')
  expect(typed(region, regionText(region, grid, 0, region.total), eraseSeq(region, from!, to!))).toBe(left)
})

test.each([
  ['on the left half of a wide character', 2, 10, 'исправь ‸日本 в заголовке\nи проверь'],
  ['on its right half', 2, 11, 'исправь ‸日本 в заголовке\nи проверь'],
  ['in the next line', 3, 4, 'исправь 日本 в заголовке\nи ‸проверь'],
  ['one row below the text', 4, 30, 'исправь 日本 в заголовке\nи проверь‸'],
  ['two rows below the text', 5, 3, 'исправь 日本 в‸ заголовке\nи проверь'],
])('a click %s moves the cursor', async (_, y, x, left) => {
  const grid = await screen('codex', CODEX)
  const region = detectInputRegion(grid)!
  expect(typed(region, regionText(region, grid, 0, region.total), clickMoveSeq(region, y, x))).toBe(left)
})

test('a click in another paragraph of a box between two rules moves the cursor there', async () => {
  const grid = await screen('claude', CLAUDE_LONG)
  const region = detectInputRegion(grid)!
  expect(region.ruled).toBe(true)
  expect(typed(region, LONG_TEXT, clickMoveSeq(region, 1, 9))).toBe(LONG_TEXT.replace('вход', '‸вход'))
  expect(typed(region, LONG_TEXT, clickMoveSeq(region, 6, 8))).toBe(LONG_TEXT.replace('тесты', '‸тесты'))
})

test.each([
  ['claude', 'a blank line under the mark', ['❯ text', '', 'output‸']],
  ['codex', 'the cursor in the footer', ['› text', '', '  gpt-5 high · ~/x‸']],
  ['opencode', 'a box without its lower edge', ['  ┃', '  ┃  text‸', '  ┃', '  ┃  Build', '  text']],
])('%s: no input with %s', async (agent, _, rows) => {
  expect(detectInputRegion(await screen(agent, rows))).toBeUndefined()
})

test.each([
  ['opencode', ['  ┃', '  ┃  ‸Ask anything… "Fix a TODO"', '  ┃', '  ┃  Build', OPENCODE_EDGE]],
  ['claude', [RULE, '❯ ‸', RULE]],
  ['codex', ['› ‸', '', '  ? for shortcuts']],
])('%s: an empty box holds no text', async (agent, rows) => {
  expect(detectInputRegion(await screen(agent, rows))?.total).toBe(0)
})

test.each([
  ['shell', 'a blank at the end', ['$ ls -l ‸'], 'ls -l '],
  ['shell', 'a prompt at the right edge', [`$ ls -l ‸${'12:00 main'.padStart(COLS - 9)}`], 'ls -l '],
  ['shell', 'a blank in the last column', [`$ ${'x'.repeat(COLS - 3)} tail‸`, ''], `${'x'.repeat(COLS - 3)} tail`],
  ['shell', 'no room for a wide character', [`$ ${'x'.repeat(COLS - 3)}日本‸`, ''], `${'x'.repeat(COLS - 3)}日本`],
  [
    'shell',
    'a prompt mark in the second row',
    [`$ ${'x'.repeat(COLS - 3)} > out‸`, ''],
    `${'x'.repeat(COLS - 3)} > out`,
  ],
  ['claude', 'a blank at the end', [RULE, '❯ почини вход ‸', RULE], 'почини вход '],
  ['claude', 'a new line just begun', [RULE, '❯ почини вход', '  ‸', RULE], 'почини вход\n'],
])('%s: with %s every typed character counts', async (agent, _, rows, text) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  expect([regionText(region, grid, 0, region.total), region.cursorIdx]).toEqual([text, text.length])
})

const FULL = 'слово '.repeat(7).trimEnd()
const LONG = 'x'.repeat(COLS - 3)

/** As the programs drew them. */
test.each([
  ['codex', ['› исправь пожалуйста ошибку в корзине, а', '  потом запусти все тесты‸'], ' потом'],
  ['codex', [`› ${FULL}`, '  дальше‸'], 'слово дальше'],
  ['codex', [`› ${FULL}`, '', '  дальше‸'], 'слово\n\nдальше'],
  ['codex', ['› короткая', '  строка‸'], 'короткая\nстрока'],
  ['codex', [`› ${LONG}`, `  ${LONG}`, '  xx и‸'], `${LONG}xx и`],
  ['claude', [RULE, `❯ ${FULL.slice(1)}`, '  дальше‸', RULE], 'слово дальше'],
  ['claude', [RULE, `❯ ${LONG.slice(1)}`, '  xx и‸', RULE], `${LONG.slice(1)}xx и`],
])('%s: the rows %j are one text', async (agent, rows, part) => {
  const grid = await screen(agent, rows)
  const region = detectInputRegion(grid)!
  expect(regionText(region, grid, 0, region.total)).toContain(part)
})

test('too much is neither erased nor walked', () => {
  const region = { rows: [{ y: 0, start: 0, end: 30_000 }], total: 30_000, cursorIdx: 0, agent: true }
  expect([eraseSeq(region, 0, 20_001), clickMoveSeq(region, 0, 4097), eraseSeq(region, 5, 5)]).toEqual(['', '', ''])
})
