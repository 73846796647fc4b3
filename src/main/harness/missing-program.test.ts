import { expect, test } from 'vitest'
import { missingProgramNote } from './missing-program.ts'

const SETTINGS = { claudeCmd: 'claude', codexCmd: 'codex --search' }
const KNOWN = ['claude', 'codex', 'opencode']

test.each([
  [{ agent: 'claude' }, [], 'claude'],
  [{ agent: 'claude' }, ['claude'], undefined],
  [{ agent: 'custom', customCommand: ' opencode ' }, ['claude'], 'opencode'],
  // What else the shell makes of such a command is not known.
  [{ agent: 'codex' }, [], undefined],
  [{ agent: 'custom', customCommand: 'make test' }, [], undefined],
  [{ agent: 'shell' }, [], undefined],
])('%j with %j installed', (pane, installed: string[], missing) => {
  const note = missingProgramNote(pane, SETTINGS, {
    findExecutable: (name) => (installed.includes(name) ? `/bin/${name}` : null),
    installHint: (name) => (KNOWN.includes(name) ? `Установи ${name}` : ''),
  })
  expect(note).toBe(missing && `Программа ${missing} не найдена. Установи ${missing}, затем перезапусти панель.`)
})
