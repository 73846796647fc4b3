import { expect, it } from 'vitest'
import {
  codexTerminalSessionId,
  codexTerminalSessionRef,
  codexTerminalTitle,
  resolveCodexSessionRef,
} from './codex-title.ts'

const ID = '019a0000-0000-7000-8000-000000000001'
const CUT = '019a0000-0000-7000-8000-0000…'

it.each([
  [`codex | ${ID}`, ID, undefined],
  [`⠋ codex | ${ID.toUpperCase()} | Починить вход`, ID, 'Починить вход'],
  [`codex | ${ID}  ⠙ | Починить вход ⠙`, ID, 'Починить вход'],
  [`Codex | ${CUT} | a | b`, CUT, 'a | b'],
  ['codex | Починить\u0007 \u202eвход', undefined, 'Починить вход'],
  [`codex | x | ${ID}`, undefined, `x | ${ID}`],
  [`codex | ${ID} | ${CUT}`, ID, undefined],
  [`codex | ${ID} | ${'я'.repeat(90)}`, ID, 'я'.repeat(80)],
  ['codex', undefined, undefined],
  [`vim | ${ID}`, undefined, undefined],
])('reads the window title %j', (raw, ref, title) => {
  expect(codexTerminalSessionRef(raw)).toBe(ref)
  expect(codexTerminalSessionId(raw)).toBe(ref === CUT ? undefined : ref)
  expect(codexTerminalTitle(raw)).toBe(title)
})

it('resolves a shortened id only when exactly one session matches', () => {
  const other = ID.replace(/1$/, '2')
  expect(resolveCodexSessionRef(ID.toUpperCase(), [])).toBe(ID)
  expect(resolveCodexSessionRef(CUT, [ID, ID, 'notes'])).toBe(ID)
  expect(resolveCodexSessionRef(CUT, [ID, other])).toBeUndefined()
  expect(resolveCodexSessionRef(CUT, [])).toBeUndefined()
  expect(resolveCodexSessionRef('019a…', [ID])).toBeUndefined()
})
