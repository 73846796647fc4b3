import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import type { ChatMeta } from '#shared/programs/chats'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'

// Teammate agents through the whole main process, with requests sent as a page sends them.

const user = createAgentUser()

const HOUR = 3_600_000

const chatsOf = (page: Page, agentId: string) =>
  page.evaluate(async (id) => (await yelto.chatsList()).filter((chat) => chat.agentId === id), agentId)

/** A chat of the agent that has this title and has ended a turn. */
const settled = (page: Page, agentId: string, title: string) =>
  until(`the chat "${title}"`, async (): Promise<ChatMeta | undefined> => {
    const chats = await chatsOf(page, agentId)
    return chats.find((chat) => chat.title === title && chat.status === 'idle' && chat.lastText)
  })

test('an agent has a chat, writes to another one, keeps its routines over a restart, and goes with all that is its own', async () => {
  let page = await user.start()
  const [ann, bob] = await page.evaluate(async () => {
    const ann = await yelto.agentCreate({ name: 'Аня', brief: 'Пиши тесты', model: 'opus' })
    await yelto.agentMemoryWrite(ann.id, 'сборка', 'Сборка идёт минуту')
    return [await yelto.agentUpdate(ann.id, { model: undefined }), await yelto.agentCreate({ name: 'Боря' })]
  })
  if (!ann) throw new Error('no agent')
  expect(ann).not.toHaveProperty('model')

  const chat = await page.evaluate((id) => yelto.agentChatCreate(id, { title: 'Вопрос' }), ann.id)
  await page.evaluate((chatId) => yelto.chatSend({ chatId, text: 'ответь 42' }), chat.id)
  expect(await settled(page, ann.id, 'Вопрос')).toMatchObject({ lastText: '42', permissionMode: 'acceptEdits' })
  const file = (name: string) => readFileSync(user.path(`.yeltocode/agents/${ann.id}/chats/${chat.id}/${name}`), 'utf8')
  expect(file('system-prompt.md')).toMatch(/Тебя зовут Аня.*Пиши тесты.*Сборка идёт минуту/s)

  // As the program calls the tool.
  const { url } = JSON.parse(file('team-mcp.json')).mcpServers.yelto_team
  const params = { name: 'agent_message', arguments: { toAgentId: bob.id, text: 'привет' } }
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })
  expect(await (await fetch(url, { method: 'POST', body })).json()).toMatchObject({ result: { isError: false } })
  expect(await settled(page, bob.id, 'От Аня')).toMatchObject({
    lastText: expect.stringContaining(`«Аня» (${ann.id})`),
  })

  // Not due by itself while the test runs.
  const time = new Date(Date.now() + 12 * HOUR).toTimeString().slice(0, 5)
  const routine = { agentId: bob.id, instruction: 'ответь 44', schedule: { kind: 'daily', time } as const }
  const { id } = await page.evaluate((routine) => yelto.routineSave({ ...routine, name: 'Утро' }), routine)
  const { chatId } = await page.evaluate((id) => yelto.routineRunNow(id), id)
  expect(await settled(page, bob.id, 'Утро')).toMatchObject({ id: chatId, lastText: '44' })
  await user.quit()

  // While the application was closed one routine was due just now, the other one long ago.
  const stored = user.read('.yeltocode/routines.json')
  expect(stored.routines).toMatchObject([{ id, runs: [{ status: 'done', chatId }] }])
  const late = { ...stored.routines[0], id: 'rt-late', name: 'Ночь', nextRunAt: Date.now() - HOUR, runs: [] }
  stored.routines[0].nextRunAt = Date.now() - 60_000
  user.write('.yeltocode/routines.json', { routines: [stored.routines[0], late] })
  const service = await startTarget()
  onTestFinished(service.close)
  page = await user.start({ YELTO_CLAUDE_SERVICE: service.url })
  const runs = () =>
    page.evaluate(async () => (await yelto.routinesList()).map(({ runs }) => runs.map(({ status }) => status)))
  await expect.poll(runs).toEqual([['missed'], ['done', 'done']])

  await page.evaluate((id) => yelto.agentDelete(id), bob.id)
  const left = await page.evaluate(async () => [await yelto.agentsList(), await yelto.routinesList()])
  expect(left).toEqual([[ann], []])
  expect(await chatsOf(page, bob.id)).toEqual([])
  expect(existsSync(user.path(`.yeltocode/agents/${bob.id}`))).toBe(false)
  expect(readdirSync(user.path('.yeltocode/agents'))).toEqual([ann.id])
})
