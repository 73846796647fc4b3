import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { closeServer, listenOn, PROXY_EXIT } from '#main/base/http/testing'
import { startSocks } from '#main/programs/network/testing'
import type { NetPolicy } from '#shared/programs/network'
import type { AgentProgram, AgentRun } from '../agents/home.ts'
import { createAgentUser, statusOf } from './support/agents.ts'
import { until } from './support/application.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { savedState, screenShows, workspace } from './support/terminal.ts'

// What the user chooses of network and accounts, and everything that runs an agent program for him.

const user = createAgentUser()
let keyring: TestKeyring

beforeAll(async () => {
  keyring = await startKeyring()
})
afterAll(() => keyring.close())

const LONG_MS = 90_000
/** Panes whose programs no account of Claude concerns. */
const OTHERS: Readonly<Record<string, AgentProgram>> = { 'pane of Codex': 'codex', 'pane of OpenCode': 'opencode' }
const token = (sign: string) => `sk-ant-oat01-${sign.repeat(95)}`

test('after each choice the next request of everything that runs goes the new way or nowhere', {
  timeout: 600_000,
}, async () => {
  const socks = await Promise.all([startSocks(), startSocks()])
  onTestFinished(async () => void (await Promise.all(socks.map((proxy) => proxy.stop()))))
  user.makeRepository()
  const page = await user.start(keyring.env)
  const openPane = async (agent: string, command?: string) => {
    const { paneId } = (await user.call('POST', '/panes', { agent, command, workspaceId: 'w1' })).value
    await user.call('POST', '/agents/wait-ready', { paneId })
    return paneId as string
  }
  const [claude, codex, openCode] = [
    await openPane('claude'),
    await openPane('codex'),
    await openPane('custom', 'opencode'),
  ]

  // The executor passes on nothing by which a stand-in could log its start.
  const told = user.path('background-environment')
  const place = await page.evaluate(
    async ([links, tokens, root, background]) => {
      const { added = [] } = (await yelto.netAddProxies(links.join('\n'))) ?? {}
      const accounts = []
      for (const token of tokens) {
        const id = (await yelto.netAddAccount('claude', 'Ещё один')) ?? ''
        await yelto.netSetAccountToken(id, token)
        accounts.push(id)
      }
      const quality = { commands: ['false'], timeoutMs: 60_000, maxFixAttempts: 0 }
      const given = { root, title: 'Задача', engine: 'claude', quality, confirmedQuality: true } as const
      const instruction = `начни; выполни env > ${background}; ответь готово`
      const create = (more: object) => yelto.taskCreate({ ...given, id: crypto.randomUUID(), instruction, ...more })
      const thread = await yelto.threadCreate({ cwd: root, engine: 'claude' })
      const { id: agentId } = await yelto.agentCreate({ name: 'Аня' })
      const teammate = await yelto.agentChatCreate(agentId, { title: 'Вопрос' })
      const [inWindow, apart] = [await create({}), await create({ execution: 'background' })]
      return { proxies: added.map(({ id }) => id), accounts, thread, teammate, inWindow, apart }
    },
    [socks.map(({ link }) => link), [token('a'), token('b')], user.agents.project, told] as const,
  )
  const { proxies, accounts, thread, teammate, inWindow, apart } = place

  const chat =
    (chatId = '') =>
    (text: string) =>
      page.evaluate(([chatId, text]) => yelto.chatSend({ chatId, text }), [chatId, text] as const)
  const inPane = (paneId: string) => (text: string) =>
    page.evaluate(([id, text]) => yelto.paneSubmit(id, text), [paneId, text] as const)
  /** The task's check fails, and then it rests. While it is checked, no message reaches it. */
  const whenAtRest = (id: string) =>
    until('its rest', async () => {
      const task = await page.evaluate(async (id) => (await yelto.tasksList()).find((each) => each.id === id), id)
      return ['queued', 'paused'].includes(task?.status ?? '') && task
    })
  /** Each makes one request with the text, and answers or fails once it is on its way or refused. */
  const consumers: Record<string, (text: string) => Promise<unknown>> = {
    pane: inPane(claude),
    'pane of Codex': inPane(codex),
    'pane of OpenCode': inPane(openCode),
    chat: chat(thread.id),
    'chat of a teammate': chat(teammate.id),
    async 'task in the window'(text) {
      const { chatId } = await whenAtRest(inWindow.id)
      return chat(chatId)(text)
    },
    async 'task in the background'() {
      // Started again it would go on with its failed check, so it is told what to do.
      const { chatId } = await whenAtRest(apart.id)
      return chat(chatId)(`начни; выполни env > ${told}; ответь готово`)
    },
    async 'brain of the workspace'(text) {
      await page.evaluate((text) => yelto.yeltWsSubmit({ workspaceId: 'w1', text, source: 'text' }), text)
      const last = () => page.evaluate(async () => (await yelto.yeltWsGet('w1')).log.at(-1))
      return until('its answer', async () => {
        const entry = await last()
        return entry?.kind === 'error' && { ok: false, error: entry.text }
      })
    },
    'single question': (text) => page.evaluate((text) => yelto.agentDraft(text), text),
    'own agent': (text) =>
      until(
        'its turn: it takes six commands a minute',
        async () => {
          const answer = await page.evaluate((text) => yelto.yeltSubmit({ text }), text)
          return Object(answer).code !== 'rate-limit' && answer
        },
        LONG_MS,
      ),
  }
  /** Of the program that got the text; the task in the background writes down its own. */
  function environmentOf(name: string, text: string): Record<string, string> | undefined {
    if (name !== 'task in the background') {
      const typed = ({ input }: AgentRun) => input().map(({ data }) => data)
      return user.agents.runs(OTHERS[name] ?? 'claude').find((run) => typed(run).join('').includes(text))?.env
    }
    const written = existsSync(told) ? readFileSync(told, 'utf8') : ''
    const lines = written.split('\n').map((line) => line.split(/=(.*)/s, 2) as [string, string])
    const environment = Object.fromEntries(lines)
    // It may still be being written.
    return environment.HOME && written.endsWith('\n') ? environment : undefined
  }

  async function requestAll(label: string) {
    const ways: Record<string, string> = {}
    for (const [name, request] of Object.entries(consumers)) {
      rmSync(told, { force: true })
      const text = `${label}-${Object.keys(ways).length}`
      let refusal = ''
      request(text).then(
        (answer) => {
          const { ok, error, reason } = Object(answer)
          if (ok === false || error) refusal = error ?? reason
        },
        (error: Error) => (refusal = error.message),
      )
      const env = await until(`${label}: ${name}`, () => environmentOf(name, text) ?? (refusal && {}), LONG_MS)
      const account = env.CLAUDE_CODE_OAUTH_TOKEN?.at(-1) ?? 'own'
      // A pane shows itself why.
      const isGuard = /[Зз]ащит|терминале не запустилась/.test(refusal)
      ways[name] = env.HOME ? `${env.HTTPS_PROXY ?? 'direct'} ${account}` : isGuard ? 'refused' : refusal
    }
    return ways
  }
  /** The accounts are those of Claude. */
  const wayOf = (name: string, way: string) => (OTHERS[name] ? way.replace(/ .$/, ' own') : way)
  const all = (way: string) => Object.fromEntries(Object.keys(consumers).map((name) => [name, wayOf(name, way)]))
  const choose = (policy: Partial<NetPolicy>) => page.evaluate((policy) => yelto.netSetPolicy(policy), policy)

  expect(await requestAll('first')).toEqual(all('direct own'))
  await choose({ mode: 'proxy', defaultProxyId: proxies[0] })
  const byFirst = await requestAll('proxy')
  const [way = ''] = Object.values(byFirst)
  expect(way).toMatch(/^http:\/\/127\.0\.0\.1:\d+ own$/)
  expect(byFirst).toEqual(all(way))

  await choose({ claudeAccountId: accounts[0] })
  expect(await requestAll('account')).toEqual(all(way.replace('own', 'a')))
  await choose({ claudeAccountId: accounts[1], defaultProxyId: proxies[1] })
  const bySecond = await requestAll('both')
  expect(bySecond.pane).not.toContain(way.split(' ')[0])
  expect(bySecond).toEqual(all(bySecond.pane ?? ''))

  await choose({ mode: 'strict', defaultProxyId: '' })
  expect(await requestAll('closed')).toEqual(all('refused'))
  await choose({ mode: 'strict', defaultProxyId: proxies[0], claudeAccountId: '' })
  expect(await requestAll('strict')).toEqual(all(way))
  await choose({ mode: 'system', requireVpn: true })
  expect(await requestAll('vpn')).toEqual(all('refused'))
})

test('when only proxies are allowed, whatever works directly at that moment is cut off within two seconds', {
  timeout: 300_000,
}, async () => {
  const socks = await startSocks()
  const direct = new Set<string | undefined>()
  // It never answers, so that each request lasts as long as its program.
  const target = createServer(({ url, socket }) => {
    if (socket.remoteAddress === PROXY_EXIT) return
    direct.add(url)
    socket.on('error', () => {}).on('close', () => direct.delete(url))
  })
  const url = `http://127.0.0.2:${await listenOn(target, '127.0.0.2')}`
  onTestFinished(async () => void (await Promise.all([closeServer(target), socks.stop()])))
  user.makeRepository()
  const agent = user.path('agent.sh')
  writeFileSync(agent, `curl -s ${url}/pane`)
  const pane = { id: 'a', agent: 'custom', title: 'Агент', customCommand: `sh ${agent}` }
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [pane])))
  const page = await user.start(keyring.env)
  const proxyId = await page.evaluate(
    async ([link, url, root]) => {
      const ask = (from: string) => `начни; выполни curl -s ${url}/${from}; ответь готово`
      const { id: chatId } = await yelto.threadCreate({ cwd: root, engine: 'claude' })
      await yelto.chatSend({ chatId, text: ask('chat') })
      const quality = { commands: ['true'], timeoutMs: 60_000, maxFixAttempts: 0 }
      const task = { id: crypto.randomUUID(), root, title: 'Задача', engine: 'claude', quality } as const
      await yelto.taskCreate({ ...task, instruction: ask('task'), confirmedQuality: true, execution: 'background' })
      await yelto.taskStart(task.id)
      return (await yelto.netAddProxies(link)).added[0]?.id
    },
    [socks.link, url, user.agents.project] as const,
  )
  await expect.poll(() => [...direct].sort(), { timeout: 60_000 }).toEqual(['/chat', '/pane', '/task'])
  await page.evaluate((defaultProxyId) => yelto.netSetPolicy({ mode: 'strict', defaultProxyId }), proxyId)
  await until('the end of all direct connections', () => direct.size === 0, 2000)
})

test('an agent that is cut off at work goes on with its task by the new way, and so does the user with his line', {
  timeout: 200_000,
}, async () => {
  const socks = await startSocks()
  onTestFinished(() => socks.stop())
  user.makeRepository()
  const page = await user.start(keyring.env)
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  await user.call('POST', '/agents/wait-ready', { paneId })
  await page.evaluate((id) => yelto.paneSubmit(id, 'начало; думай 100'), paneId as string)
  await until('its work', async () => (await statusOf(page, paneId)) === 'working')
  await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
  await page.keyboard.type('и ещё')
  await screenShows(page, paneId, 'и ещё')
  // The main process has no screen of a pane without a program.
  const refusal = page.evaluate(
    () => new Promise<string>((resolve) => void yelto.onPtyExit((end) => end.refusal && resolve(end.refusal))),
  )
  const proxyId = await page.evaluate(async (link) => {
    const { added } = await yelto.netAddProxies(link)
    // The settings ask for the proxy only then.
    await yelto.netSetPolicy({ mode: 'strict', defaultProxyId: '' })
    return added[0]?.id
  }, socks.link)
  expect(await refusal).toContain('прямые запросы запрещены')
  await page.evaluate((defaultProxyId) => yelto.netSetPolicy({ defaultProxyId }), proxyId)
  const typed = ({ input }: AgentRun) => input().map(({ data }) => data)
  const goesOn = (run: AgentRun) => typed(run).join('').includes('Продолжай')
  const next = await until('its next program', () => user.agents.runs('claude').find(goesOn), 60_000)
  expect(next.env.HTTPS_PROXY).toMatch(/^http:\/\/127\.0\.0\.1:/)
  await until('the line that the user had begun', () => typed(next).join('').endsWith('и ещё'))
})
