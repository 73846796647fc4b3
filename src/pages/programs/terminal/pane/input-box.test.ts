import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import type { PaneCore } from './core.ts'
import { createInputBox } from './input-box.ts'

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
    const term = new headless.Terminal({ cols: 40, rows: 6, allowProposedApi: true })
    await new Promise<void>((done) => term.write(`${SCREEN.join('\r\n')}\x1b[3;14H`, done))
    const widget = {
      term: Object.assign(term, { hasSelection: () => true, getSelectionPosition: () => ({ start, end }) }),
    }
    const page = { pane: () => ({ id: 'p', title: '', agent: 'claude' }) }
    const box = createInputBox({ page, widget } as unknown as PaneCore)
    expect([box.selectionEraseSeq(), box.selectedText()]).toEqual(['\x7f'.repeat(erased), copied])
  },
)
