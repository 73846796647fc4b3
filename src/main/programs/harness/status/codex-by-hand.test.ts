import { appendFileSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { removeFolder } from '../../../../../tests/remove-folder.ts'
import { CODEX } from '../screens/recorded.ts'
import { createCodexByHand } from './codex-by-hand.ts'

const NOW = Date.parse('2026-12-27T12:00:00Z')
const LONG = `Посчитай скидку ${'в корзине '.repeat(30)}`
/** Each prompt of a home: its session, its text and how many seconds ago it was sent. */
type Sent = [sessionId: string, text: string, ago: number]

test.each<[string, Sent[], string[], string[]]>([
  [
    'prompt that it shows',
    [
      ['old', 'Привет', 9],
      ['new', 'Почини\nвход', 1],
    ],
    ['› Привет', '› Почини', '  вход'],
    ['new'],
  ],
  ['long prompt that the screen wraps', [['new', LONG, 1]], [`› ${LONG.slice(0, 61)}`, `  ${LONG.slice(61)}`], ['new']],
  [
    'prompt that another pane has got too',
    [
      ['new', 'дальше', 2],
      ['other', 'дальше', 1],
    ],
    ['› дальше'],
    ['new'],
  ],
  [
    'prompt that some terminal has got too',
    [
      ['new', 'дальше', 2],
      ['stranger', 'дальше', 1],
    ],
    ['› дальше'],
    [],
  ],
  ['prompt of a terminal elsewhere', [['stranger', 'Почини вход', 1]], ['› Почини тесты'], []],
  [
    'prompt that begins like that of a terminal elsewhere',
    [
      ['new', 'давай дальше', 2],
      ['stranger', 'да', 1],
    ],
    ['› давай дальше'],
    ['new'],
  ],
  ['earlier prompt that a terminal elsewhere gets now', [['stranger', 'дальше', 1]], ['› дальше', '', '› Почини'], []],
  ['prompt of long ago', [['stranger', 'дальше', 90]], ['› дальше'], []],
])('a Codex started by hand is known by the %s', async (_, sent, rows, expected) => {
  const home = mkdtempSync(join(tmpdir(), 'codex-by-hand-'))
  onTestFinished(() => removeFolder(home))
  let now = NOW
  const lines = sent.map(([session_id, text, ago]) => JSON.stringify({ session_id, ts: NOW / 1000 - ago, text }))
  writeFileSync(join(home, 'history.jsonl'), `${lines.join('\n')}\n`)
  const found: string[] = []
  const byHand = createCodexByHand({
    clock: { now: () => now, after: () => expect.fail('nothing is put off') },
    homeOf: () => home,
    isOfOther: (_paneId, sessionId) => sessionId === 'other',
    onFound: (_paneId, sessionId) => found.push(sessionId),
  })
  const screen = [...rows, ...CODEX.hooksRun.slice(1)]
  await byHand.works('p', screen)
  expect(found).toEqual(expected)

  now += 18_500
  const later = { session_id: 'later', ts: now / 1000, text: sent[0]?.[1] }
  appendFileSync(join(home, 'history.jsonl'), `${JSON.stringify(later)}\n`)
  await byHand.works('p', screen)
  expect(new Set(found)).toEqual(new Set(expected))
})
