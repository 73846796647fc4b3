import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import type { PaneKind } from '#shared/window/state'
import type { PaneCore } from './core.ts'
import { createInputBox } from './input-box.ts'

type Cell = Record<'x' | 'y', number>

/** The box of a pane with this text on its screen, and with a part of it selected. */
async function screen(agent: PaneKind, text: string, start: Cell, end: Cell) {
  const term = new headless.Terminal({ cols: 40, rows: 6, allowProposedApi: true })
  const write = (data: string) => new Promise<void>((done) => term.write(data, done))
  await write(text)
  const widget = {
    term: Object.assign(term, { hasSelection: () => true, getSelectionPosition: () => ({ start, end }) }),
  }
  const page = { pane: () => ({ id: 'p', title: '', agent }) }
  return { write, box: createInputBox({ page, widget } as unknown as PaneCore) }
}

const RULE = '─'.repeat(40)
const SCREEN = ['Готово: тесты проходят.', RULE, '❯ почини вход', RULE, '  ? for shortcuts']

test.each([
  ['within the box', { x: 9, y: 2 }, { x: 13, y: 2 }, 4, 'вход'],
  ['from the box to below it', { x: 9, y: 2 }, { x: 5, y: 4 }, 4, ''],
  ['from the output into the box', { x: 0, y: 0 }, { x: 13, y: 2 }, 0, ''],
  ['from the output to below the box', { x: 0, y: 0 }, { x: 5, y: 4 }, 0, ''],
])(
  'a letter replaces, and a copy takes, only typed text that is selected: %s',
  async (_, start, end, erased, copied) => {
    const { box } = await screen('claude', `${SCREEN.join('\r\n')}\x1b[3;14H`, start, end)
    expect([box.selectionEraseSeq(), box.selectedText()]).toEqual(['\x7f'.repeat(erased), copied])
  },
)

const EDITS = '\x1b[?2004h'

test.each([
  { shown: `${EDITS}s3cr#t%pw9alex@dev:~$ `, typed: 'ls', selected: 's3cr#t%pw9', erased: 0 },
  { shown: `${EDITS}alex@dev:~/c#proj$ `, typed: 'ls -l', selected: 'proj', erased: 0 },
  { shown: `${EDITS}alex@dev:~$ `, typed: 'ls -l', selected: 'alex@dev:~$ ls -l', erased: 5 },
  { shown: `${EDITS}➜  shop git:(main) ✗ `, typed: 'ls > /tmp/a', selected: 'ls > /tmp/a', erased: 11 },
  { shown: `${EDITS}❯ `, typed: `${'x'.repeat(37)} > out`, selected: 'out', erased: 3 },
  { shown: '>>> ', typed: 'a > b', selected: 'a > b', erased: 5 },
])('in the line $shown$typed a letter replaces "$selected" only where it is typed', async (shell) => {
  const { shown, typed, selected, erased } = shell
  const start = `${shown.replace(EDITS, '')}${typed}`.lastIndexOf(selected)
  const cell = (at: number) => ({ x: at % 40, y: Math.floor(at / 40) })
  const { box, write } = await screen('shell', shown, cell(start), cell(start + selected.length))
  box.expectLine()
  box.noteInput(typed)
  await write(typed)
  expect([box.typedText(), box.selectionEraseSeq(), box.selectedText()]).toEqual([typed, '\x7f'.repeat(erased), ''])
})

test('a prompt that only got longer is known as a whole', async () => {
  const { box, write } = await screen('shell', `${EDITS}➜  shop `, { x: 0, y: 0 }, { x: 1, y: 0 })
  for (const shown of ['➜  shop git:(main) ', '➜  shop git:(main) ✗ ']) {
    box.expectLine()
    box.noteInput('run\r')
    await write(`run\r\n${shown}`)
    box.noteInput('l')
    await write('l')
    expect(box.typedText()).toBe('l')
  }
})

test.each([
  ['a menu of the shell', 'cd s', 'rc/'],
  ['a menu below a long line', `cd ${'s'.repeat(40)}`, 'rc/'],
  ['a search, after which the shell draws its prompt anew', '', '\r\x1b[A\x1b[J~/shop\r\n$ cd src/'],
])('a line goes on behind an Enter that was for %s', async (_, typed, filled) => {
  const shown = `${'\r\n'.repeat(9)}${EDITS}~/shop\r\n$ `
  const { box, write } = await screen('shell', shown, { x: 0, y: 0 }, { x: 1, y: 0 })
  box.expectLine()
  for (const key of ['c', '\r', 'a', '\r']) {
    box.noteInput(key)
    if (key === 'c') await write(typed)
    if (key === '\r') await write(filled)
  }
  box.noteInput('b')
  expect(box.typedText()).toMatch(/^cd s.*rc\/$/)
})

test.each([
  { keys: 'q', taken: 'a pager', shown: '--More--(45%)', echo: '' },
  { keys: 'ls', taken: 'the next line', shown: '10%', echo: 'ls' },
])('the new prompt is known when keys before it went to $taken', async ({ keys, shown, echo }) => {
  const { box, write } = await screen('shell', `${EDITS}12:04 ~$ `, { x: 0, y: 0 }, { x: 1, y: 0 })
  box.expectLine()
  box.noteInput('cd shop; run\r')
  await write(`cd shop; run\r\n\x1b[?2004l${shown}`)
  for (const key of keys) box.noteInput(key)
  await write(`\r\x1b[K${EDITS}12:05 shop$ ${echo}`)
  box.noteInput('>a')
  await write('>a')
  expect(box.typedText()).toBe(`${echo}>a`)
})

test('an answer to a question is no line that can be edited', async () => {
  const { box, write } = await screen('shell', '$ ', { x: 10, y: 1 }, { x: 11, y: 1 })
  box.expectLine()
  box.noteInput('./ask\r')
  await write('./ask\r\nName: ')
  box.noteInput('a$b c')
  await write('a$b c')
  expect([box.region(), box.selectionEraseSeq()]).toEqual([undefined, ''])
})
