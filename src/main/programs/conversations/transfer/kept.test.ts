import { rmSync, writeFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { blocksText, isHandshake } from '#shared/programs/canon'
import { callOf, messageOf, sessionOf } from '#shared/programs/canon/testing'
import type { ProviderId } from '#shared/programs/sessions'
import { createWorld } from '../test-world.ts'
import { addCodexTurn, spokenTexts } from '../testing.ts'
import { withNewer } from './kept.ts'

/** A capital letter is a prompt, a small one an answer, a dot the call of a tool. */
const listOf = (letters: string, from: string) =>
  [...letters].map((letter, at) => {
    const role = letter === letter.toLowerCase() ? 'assistant' : 'user'
    return { ...messageOf(`${from}${at}`, role, letter === '.' ? callOf(`${from}${at}`) : letter), ts: at + 1 }
  })
const lettersOf = (messages: ReturnType<typeof withNewer>) =>
  messages.map(({ blocks }) => (blocks[0]?.type === 'tool_call' ? '.' : blocksText(blocks))).join('')

test.each([
  ['nothing stored', '', 'AaBb', 'AaBb'],
  ['the same', 'AaBb', 'AaBb', 'AaBb'],
  ['two more turns', 'A.a', 'AaBbCc', 'A.aBbCc'],
  ['an answer that went on', 'A.ab', 'AabcBb', 'A.abcBb'],
  ['an answer that had only begun', 'AaB.', 'AaB..bCc', 'AaB..bCc'],
  ['an answer that nobody else has', 'AaB.b', 'AaB', 'AaB.b'],
  ['the same prompt again and again', 'AaBbBb', 'AaBbBbBbBc', 'AaBbBbBbBc'],
  ['only what came later', 'AaBb', '    CcDd', 'AaBbCcDd'],
])('%s is put behind the stored messages', (_, stored, kept, joined) => {
  const later = listOf(kept, 'chat').filter(({ blocks }) => blocksText(blocks).trim())
  expect(lettersOf(withNewer(listOf(stored, 'own'), later))).toBe(joined)
})

const history = async () => sessionOf(listOf('ABC', 'chat').map((message) => ({ ...message, ts: Date.now() })))

/** What a power cut leaves of a file that was being written. */
const zeroed = (path: string) => writeFileSync(path, '\0'.repeat(500))

test.each([
  ['gone', rmSync, 'Файл исходной сессии не найден на диске.'],
  ['nothing but zeros', zeroed, 'Файл исходной сессии повреждён: в нём не осталось ни одной записи.'],
])('of a session whose file is %s, and of which nothing was kept, the user hears', async (_, lose, error) => {
  const { claude, handTo, conversations } = createWorld()
  lose(claude.path)
  expect(await handTo('claude')).toMatchObject({ ok: false, error })
  const request = { from: { ...claude.from, path: claude.path }, to: 'codex' } as const
  expect(await conversations.handoff(request)).toMatchObject({ ok: false, error })
})

test.each([
  ['claude', rmSync],
  ['claude', zeroed],
  ['codex', zeroed],
  ['opencode', rmSync],
] as const)('a lost session goes on in %s with what was kept', async (to, lose) => {
  const { claude, handTo, opencode, conversations } = createWorld()
  const textsOf = (provider: ProviderId, path = '', sessionId = '') =>
    (provider === 'opencode' ? opencode.textsOf(sessionId) : spokenTexts(path)).filter((text) => !isHandshake(text))

  const first = await handTo('codex')
  addCodexTurn(first.path!, 'в2', 'о2')
  await handTo('claude')
  await handTo('codex')
  await handTo('claude')
  lose(claude.path)
  const moved = await handTo(to)
  expect(textsOf(to, moved.path, moved.sessionId)).toEqual(['в1', 'о1', 'в2', 'о2'])
  expect(moved.sessionId).not.toBe(claude.sessionId)
  expect(moved.warnings[0]).toMatch(to === 'codex' ? /./ : /^Прежней сессии больше нет: беседа продолжена по копии/)
  expect(moved.link?.head).toEqual({ provider: to, sessionId: moved.sessionId })

  const lost = {
    provider: 'claude',
    sessionId: '0b5c6f5e-0000-4000-8000-000000000000',
    cwd: '/home/user/shop',
  } as const
  const chat = await conversations.handoff({ from: lost, to, history })
  expect(chat).toMatchObject({ ok: true, sessionId: expect.not.stringContaining(lost.sessionId) })
  expect(textsOf(to, chat.path, chat.sessionId)).toEqual(['A', 'B', 'C'])
  expect(chat.warnings[0]).toContain('беседа продолжена по записям чата')
  expect(await conversations.planHandoff({ from: lost, to })).toMatchObject({ ok: true })
})

test('a session that is locked for the present account is read whole, and another takes its place', async () => {
  const { handTo, conversations } = createWorld()
  const { conversationId, path = '', sessionId = '' } = await handTo('codex')
  addCodexTurn(path, 'в2', 'о2')
  const from = { provider: 'codex', sessionId, cwd: '/home/user/shop' } as const
  const locked = { isLost: true, crossAccount: true, inChat: true } as const
  const moved = await conversations.handoff({ conversationId, from, to: 'codex', history, ...locked })
  expect(spokenTexts(moved.path ?? '').filter((text) => !isHandshake(text))).toEqual(['в1', 'о1', 'в2', 'о2'])
  const sessions = moved.link?.links.filter(({ provider }) => provider === 'codex')
  expect(sessions?.map((entry) => entry.sessionId)).toEqual([moved.sessionId])
  expect(moved.sessionId).not.toBe(sessionId)
})
