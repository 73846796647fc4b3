import { mkdirSync, realpathSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { SessionRef } from '#main/programs/sessions'
import { createWorld, PROJECT } from '../test-world.ts'
import { claudeTranscript, claudeTurn } from '../testing.ts'

const OPENCODE: SessionRef = { provider: 'opencode', sessionId: 'ses_a', title: '', mtime: 1, size: 0 }

test('a conversation is one row, shown as its head and under its label', async () => {
  const { conversations, conversationId, handTo, claudeHome, opencode } = createWorld()
  const { sessionId } = await handTo('codex')
  const headless = claudeTurn('сводка', 'вот').map((record) => ({ ...record, entrypoint: 'sdk-cli' }))
  claudeTranscript(claudeHome, PROJECT).add(...headless)
  await conversations.setLabel(conversationId, { title: 'Вход', pinned: true })
  vi.spyOn(opencode.adapter, 'discover').mockRejectedValue(new Error('не запускается'))

  const { lists } = conversations
  expect(await lists.listAllSessions(PROJECT)).toMatchObject({
    sessions: [{ conversationId, id: sessionId, provider: 'codex', title: 'Вход', pinned: true, links: [{}, {}] }],
    hidden: { background: 1 },
    providers: ['claude', 'codex'],
    degraded: true,
    warnings: ['opencode: не запускается'],
  })
  expect((await lists.listAllSessions(PROJECT, false, { nativeRows: true, background: true })).sessions).toHaveLength(3)
})

test('a row tells that the user went on in a program that the conversation had left', async () => {
  const { conversations, conversationId, claude, handTo } = createWorld()
  await handTo('codex')
  const rows = async () => (await conversations.lists.listAllSessions(PROJECT)).sessions
  const isInStep = [expect.not.objectContaining({ behind: true })]
  expect(await rows()).toEqual(isInStep)
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  claude.add(...claudeTurn('в2', 'о2'))
  expect(await rows()).toMatchObject([{ provider: 'codex', behind: true }])
  await conversations.syncConversation(conversationId)
  await handTo('codex')
  expect(await rows()).toEqual(isInStep)
})

test('a conversation under another name keeps its first words', async () => {
  const { conversations, conversationId } = createWorld()
  await conversations.setLabel(conversationId, { title: 'Вход' })
  const { sessions } = await conversations.lists.listAllSessions(PROJECT)
  expect(sessions).toMatchObject([{ title: 'Вход', preview: 'в1' }])
})

test('the sessions of a chat are offered to no pane', async () => {
  const { conversations, handTo } = createWorld()
  await handTo('codex', { inChat: true })
  await handTo('claude')
  const listed = async (options = {}) => (await conversations.lists.listAllSessions(PROJECT, false, options)).sessions
  expect([await listed(), await listed({ nativeRows: true })]).toEqual([[], []])
  expect(await listed({ background: true })).toHaveLength(1)
})

test('a folder that was opened by a link has the sessions that began behind it, by its own name', async () => {
  const { conversations, claudeHome, home } = createWorld()
  const [folder, link] = [join(realpathSync(home), 'app'), join(home, 'link')]
  mkdirSync(folder)
  symlinkSync(folder, link)
  for (const cwd of [folder, link]) claudeTranscript(claudeHome, cwd).add(...claudeTurn('вопрос', 'ответ'))
  // What runs below the folder for temporary files counts as having no human.
  const { sessions } = await conversations.lists.listAllSessions(link, false, { background: true })
  expect(sessions.map(({ cwd }) => cwd)).toEqual([link, link])
})

test('of several folders the first eight different ones are listed', async () => {
  const { conversations, opencode } = createWorld()
  const discover = vi.spyOn(opencode.adapter, 'discover').mockResolvedValue([OPENCODE])
  const more = Array.from({ length: 10 }, (_, at) => `/copy${at}`)
  const list = await conversations.lists.listSessionsInRoots(['', PROJECT, `${PROJECT.toUpperCase()}/`, ...more], {})
  // In no order: each folder's links are looked up first.
  expect(discover.mock.calls.map(([{ cwd }]) => cwd).sort()).toEqual([PROJECT, ...more.slice(0, 7)].sort())
  expect(list.sessions.map(({ title }) => title)).toEqual(['в1', '(без заголовка)'])
  expect(list.partial).toBe(true)
})

test('a slow program keeps no list waiting', async () => {
  const { conversations, opencode } = createWorld()
  let answer = (_: SessionRef[]) => {}
  const discover = vi.spyOn(opencode.adapter, 'discover').mockImplementation(
    () =>
      new Promise((resolve) => {
        answer = resolve
      }),
  )
  const rows = async () => (await conversations.lists.listAllSessions(PROJECT)).sessions.length
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  expect(await rows()).toBe(1)
  const changed = new Promise((resolve) => conversations.on('changed', resolve))
  answer([OPENCODE])
  expect([await changed, await rows(), discover.mock.calls.length]).toEqual([null, 2, 1])
  vi.setSystemTime(0) // somebody sets the clock back
  vi.advanceTimersByTime(30_000)
  expect([await rows(), await rows(), discover.mock.calls.length]).toEqual([2, 2, 2])
})
