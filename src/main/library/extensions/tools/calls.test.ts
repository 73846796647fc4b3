import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { messageOf } from '#shared/base'
import { openTestExtensions } from '../testing.ts'

const code = {
  invoke: (_kind: string, _id: string, { a, b }: { a: number; b: number }) => a + b,
} as Parameters<typeof openTestExtensions>[1]

async function open() {
  const app = await openTestExtensions({}, code)
  await app.start()
  const { tools } = app.manager
  const abort = new AbortController()
  const [offered] = tools.list(app.project)
  const call = (input: unknown = { a: 1, b: 2 }) =>
    tools.call({ root: app.project, name: offered!.name, input, signal: abort.signal })
  return { ...app, tools, abort, offered: offered!, call }
}

test('a folder has the tools that the user has allowed for exactly this one', async () => {
  const { tools, project, offered, control } = await open()
  expect(offered.name).toBe('ext_93606e9d783da964__add')
  expect(tools.list(join(project, 'sub'))).toEqual([])
  await control('revokeRoots')
  expect(tools.list(project)).toEqual([])
})

test('the user allows each call; what does not fit the schema he never sees', async () => {
  const { desktop, call, project } = await open()
  const { boxes, answer } = desktop.dialogs
  const before = boxes.length
  await expect(call({ a: 'x' })).rejects.toThrow('Данные не соответствуют JSON Schema: ')
  expect(boxes).toHaveLength(before)
  expect(await call()).toBe(3)
  expect(boxes.at(-1)).toMatchObject({
    message: 'Счёт: Сложить',
    detail: `Запрос агента из ${project}\nТип: read\n{\n  "a": 1,\n  "b": 2\n}`,
  })
  answer.button = () => 0
  await expect(call()).rejects.toThrow('Действие отменено пользователем')
})

test('an agent does not take the absence of the user for a refusal', async () => {
  const { desktop, call } = await open()
  for (const window of desktop.windows.list()) window.blur()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const told = call().catch(messageOf)
  await vi.waitFor(() => expect(desktop.notifications.shown).toHaveLength(1))
  await vi.advanceTimersByTimeAsync(120_000)
  expect(await told).toContain('Он не отказывал')
})

test.each([
  ['the extension is switched off', ({ control }: Awaited<ReturnType<typeof open>>) => control('disable')],
  ['the program gives up', async ({ abort }: Awaited<ReturnType<typeof open>>) => abort.abort()],
])('a call is not made when %s while the question is open', async (_name, end) => {
  const app = await open()
  let allow: (() => void) | undefined
  app.desktop.dialogs.message = () => {
    return new Promise((resolve) => {
      allow = () => resolve(1)
    })
  }
  const calling = app.call()
  await vi.waitFor(() => expect(allow).toBeDefined())
  await end(app)
  allow!()
  await expect(calling).rejects.toThrow('Доступ отозван')
})
