// The user changes his account and his way into the network while the real Claude Code works for him in several places.
import { request } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { startSocks } from '#main/programs/network/testing'
import { until } from '../../journeys/support/application.ts'
import { startKeyring } from '../../journeys/support/keyring.ts'
import { createRealUser, givePrompt } from './application.ts'

const { user, prepare } = createRealUser()
const TOKEN = `sk-ant-oat01-${'Zq_9-'.repeat(19)}`
const START_MS = 90_000

test('after a change of account and proxy nothing reaches the model by the old way or with the old login', async () => {
  const [{ model, main, start }, socks, keyring] = [await prepare(), await startSocks(), await startKeyring()]
  const logins: unknown[] = []
  // At an address that does not go round a proxy.
  const vendor = await startTarget((asked, answer) => {
    logins.push(asked.headers.authorization ?? asked.headers['x-api-key'])
    const passed = request(new URL(asked.url ?? '', model.url), { method: asked.method }, (response) =>
      response.pipe(answer.writeHead(response.statusCode ?? 502, response.headers)),
    )
    asked.pipe(passed.on('error', () => answer.destroy()))
  })
  onTestFinished(async () => void (await Promise.all([vendor.close(), socks.stop(), keyring.close()])))
  const page = await start({ ...keyring.env, HTTP_PROXY: '', HTTPS_PROXY: '', ANTHROPIC_BASE_URL: vendor.url })

  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  await user.call('POST', '/agents/wait-ready', { paneId })
  const { chatId, taskId } = await page.evaluate(async (root) => {
    const { id: chatId } = await yelto.threadCreate({ cwd: root, engine: 'claude' })
    const quality = { commands: ['false'], timeoutMs: 60_000, maxFixAttempts: 0 }
    const task = { id: crypto.randomUUID(), root, title: 'Задача', engine: 'claude', quality } as const
    const given = {
      ...task,
      instruction: 'задача; ответь готово',
      confirmedQuality: true,
      execution: 'background',
    } as const
    await yelto.taskCreate(given)
    return { chatId, taskId: task.id }
  }, main.root)

  const asked = (text: string) => model.requests.filter(({ prompts }) => prompts.at(-1)?.includes(text)).length
  async function askAll(label: string) {
    const before = asked(taskId)
    const texts = ['pane', 'chat'].map((name) => `${label}-${name}; ответь 42`)
    await givePrompt(user, paneId, texts[0]!)
    await page.evaluate(([chatId, text]) => yelto.chatSend({ chatId, text }), [chatId, texts[1]!] as const)
    const task = () => page.evaluate(async (id) => (await yelto.tasksList()).find((each) => each.id === id), taskId)
    await until('its rest', async () => ['queued', 'paused'].includes((await task())?.status ?? ''), START_MS)
    await page.evaluate((id) => yelto.taskStart(id), taskId)
    for (const text of texts) await until(text, () => asked(text) > 0, START_MS)
    // Its second turn is about the failed check, and repeats no word of the instruction.
    await until('the task', () => asked(taskId) > before, START_MS)
    await until('the end of the task', async () => (await task())?.status === 'paused', START_MS)
  }

  await askAll('first')
  expect([new Set(vendor.seen.map((seen) => seen.split(' ')[0])), new Set(logins)]).toEqual([
    new Set(['direct']),
    new Set(['local']),
  ])
  await page.evaluate(
    async ([link, token]) => {
      const [proxy] = (await yelto.netAddProxies(link)).added
      const accountId = await yelto.netAddAccount('claude', 'Рабочий')
      await yelto.netSetAccountToken(accountId, token)
      await yelto.netSetPolicy({ mode: 'proxy', defaultProxyId: proxy?.id, claudeAccountId: accountId })
    },
    [socks.link, TOKEN] as const,
  )
  await until('the end of the old program', () => page.evaluate(async (id) => !(await yelto.ptyHas(id)), paneId))
  vendor.seen.length = logins.length = 0
  await askAll('second')
  expect([new Set(vendor.seen.map((seen) => seen.split(' ')[0])), new Set(logins)]).toEqual([
    new Set(['proxy']),
    new Set([`Bearer ${TOKEN}`]),
  ])
})
