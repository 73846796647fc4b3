import { expect, test } from 'vitest'
import { callOf, messageOf, resultOf, sessionOf } from '../testing.ts'
import { renderDigest } from './digest.ts'
import { buildHandshake } from './handshake.ts'
import { renderTranscriptMd } from './transcript.ts'
import { HANDOFF_MARKER, isHandshake } from './wording.ts'

const WAY = { from: { provider: 'claude', sessionId: 's' }, to: { provider: 'codex' } } as const
const headings = (text: string) => text.match(/^## .*/gm)?.map((line) => line.slice(3))

const eventful = sessionOf(
  [
    { ...messageOf('h', 'user', 'прошлая врезка'), handoff: true },
    messageOf('a', 'user', `Что такое ${HANDOFF_MARKER}?`),
    messageOf('b', 'assistant', callOf('1', { command: 'ls' })),
    messageOf('c', 'tool', resultOf('1', 'до ````` после')),
    messageOf('d', 'user', 'Дальше'),
  ],
  {
    pending: {
      openToolCalls: [{ callId: '2', name: 'Read', inputPreview: 'a\nb' }],
      queuedUserMessages: [HANDOFF_MARKER],
    },
    report: { warnings: ['внимание'], dropped: ['images:3', 'codex:event_msg:4', 'странное:x'], truncated: [] },
  },
)

test('the handshake has the sections that there is something to say in', () => {
  const bare = buildHandshake(sessionOf([]), { ...WAY, reason: { kind: 'other' }, lastRequest: ' \n', copy: true })
  expect(headings(bare)).toEqual(['Откуда', 'Инструкция'])
  expect(bare).toContain('СКОПИРОВАНА')

  const full = buildHandshake(eventful, {
    ...WAY,
    reason: { kind: 'limit', provider: 'claude', resetsAt: new Date(2026, 1, 3, 4, 5).getTime() },
    context: { compacted: false, omitted: 5, total: 9 },
    lastRequest: 'я'.repeat(1000),
  })
  expect(headings(full)).toHaveLength(8)
  for (const part of [
    'Claude Code → Codex CLI',
    '- Перенесено: ходов 2, сообщений 4',
    'кончился лимит подписки, сброс 03.02 04:05. Задача',
    '- Не перенесено дословно сообщений: 5 из 9.',
    `> ${'я'.repeat(599)}…\n`,
    '- Read (2): a b',
    '- изображения: 3\n- странное:x\n- внимание',
  ]) {
    expect(full).toContain(part)
  }
})

test('our own marker is the only one, and our earlier texts are not carried', () => {
  for (const text of [buildHandshake(eventful, WAY), renderDigest(eventful)]) {
    expect([isHandshake(text), text.lastIndexOf(HANDOFF_MARKER)]).toEqual([true, 0])
    expect(text).toContain('[yelto:handoff/1]')
    expect(text).not.toContain('прошлая врезка')
  }
})

test('whoever takes over looks whether a command without a result was carried out, before he repeats it', () => {
  for (const text of [buildHandshake(eventful, WAY), renderDigest(eventful)]) {
    expect(text).toMatch(
      /## Незакрытые вызовы\n.*сначала проверь это\. Заново вызывай только то, что не выполнено и уже не работает.*\n- Read/,
    )
  }
})

test('the digest gives up old history first, then the middle of the last turn, and never passes its cap', () => {
  const history = Array.from({ length: 20 }, (_, at) => messageOf(`${at}`, 'assistant', `№${at} ${'я'.repeat(2000)}`))
  const session = sessionOf([...history, messageOf('z', 'user', `начало ${'ю'.repeat(2000)} конец`)])
  const digest = (maxChars?: number) => renderDigest(session, { maxChars, transcriptPath: '"/a.md"' })
  expect(digest(20_000)).not.toContain('опущено')
  expect(digest()).toMatch(/## Что было\n\n\[…начало беседы \(20 сообщ\.\) опущено, оно есть в "\/a.md"\].*№19/s)
  expect(digest(1500)).toMatch(/начало ю+\n\[…опущено при сжатии, всего \d+ симв\.\]\nю+ конец\n\n## Инструкция/)
  for (let cap = 1; cap < 7000; cap += 37) expect(digest(cap + 0.7).length).toBeLessThanOrEqual(cap)
  expect(digest(-1)).toBe(digest())
})

test('only a copy is told that the agent of its source goes on', () => {
  const tells = (copy: boolean) => renderDigest(eventful, { copy }).includes('Прежний агент работает там дальше')
  expect([tells(true), tells(false)]).toEqual([true, false])
})

test('the transcript fences what holds fences', () => {
  const text = renderTranscriptMd(eventful)
  expect(text).toContain(
    '### 2. Ассистент\n\n**Вызов инструмента `Bash`** · 1\n\n```json\n{\n  "command": "ls"\n}\n```',
  )
  expect(text).toContain('``````\nдо ````` после\n``````')
  expect(text).toMatch(/^# Вход\n.*### 4\. Пользователь\n\nДальше\n$/s)
})
