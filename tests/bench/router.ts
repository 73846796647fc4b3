import { once } from 'node:events'
import { type IncomingMessage, request } from 'node:http'
import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { startAccountService } from '#main/online/account/testing'
import { chunk, sse, startRouterService } from '#main/online/router/testing'
import { createAgentHome } from '../agents/home.ts'
import { createPlace, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { startKeyring } from '../journeys/support/keyring.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMost, atMostMore, benchmark, percentile, sideBySide } from './support/measure.ts'
import { sampleBlock } from './support/sample-text.ts'
import { stateOfShells } from './support/saved-state.ts'

// The model router's bridge in the running application, with its service and its clients in this process.

const ROUNDS = 100
const STREAMS = 50
const PIECES_A_SECOND = 50
const KEYS = 300
const KEY_PAUSE_MS = 30

/** As long as Claude Code's request after a few turns, most of it rules and tools. */
const messages = Array.from({ length: 10 }, (_, turn) => ({
  role: turn % 2 ? 'assistant' : 'user',
  content: sampleBlock().slice(0, 8000),
}))

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const [keyring, account, service] = await Promise.all([startKeyring(), startAccountService(), startRouterService()])
  atEnd(() => Promise.all([keyring.close(), account.close(), service.close()]))
  const agents = createAgentHome()
  atEnd(agents.remove)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, 1))
  // Bundled, the home no longer lies beside its stand-ins.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom', claudeCmd: resolve('tests/agents/claude') })
  const services = { YELTO_API_BASE: `${account.url}/api`, YELTO_ROUTER_API: service.api }
  const env = { ...agents.env, ...keyring.env, ...services }
  const { page, quit } = await startApplication({ place, display: display.name, env })
  atEnd(quit)

  await page.evaluate(async (cwd) => {
    await yelto.accountLogin('user@example.com', 'password')
    await yelto.routerSetClaudeDefault(true)
    await yelto.ptySpawn({ paneId: 'agent', workspaceId: 'w1', agent: 'claude', cwd })
  }, agents.project)
  const { ANTHROPIC_BASE_URL: bridge, ANTHROPIC_AUTH_TOKEN: token = '' } = await until('the agent', () =>
    agents
      .runs('claude')
      .map(({ env }) => env)
      .find((given) => given.ANTHROPIC_BASE_URL),
  )

  async function ask(url: string, key: string) {
    const headers = { authorization: `Bearer ${key}`, 'x-app': 'cli', 'content-type': 'application/json' }
    const sent = request(url, { method: 'POST', headers }).end(JSON.stringify({ stream: true, messages }))
    const [response] = (await once(sent, 'response')) as [IncomingMessage]
    return response.setEncoding('utf8')
  }
  const throughBridge = () => ask(`${bridge}/v1/messages`, token)

  async function firstToken(asking: () => Promise<IncomingMessage>): Promise<number> {
    const startedAt = performance.now()
    let answer = ''
    let took = 0
    for await (const piece of await asking()) {
      answer += piece
      if (!took && answer.includes('Готово')) took = performance.now() - startedAt
    }
    return took
  }
  await throughBridge().then((answer) => answer.toArray())
  const deviceKey = service.chats.at(-1)!.key
  const first = await sideBySide(
    ROUNDS,
    () => firstToken(throughBridge),
    () => firstToken(() => ask(`${service.url}/v1/chat/completions`, deviceKey)),
  )

  const echoes = await watchEchoes(page, 'w1p1')
  await echoes.focus()
  async function type(): Promise<number> {
    for (let key = 0; key < KEYS; key++) {
      await echoes.press()
      await sleep(KEY_PAUSE_MS)
    }
    return percentile(await echoes.take(), 0.99)
  }
  const atRest = await type()
  let over = false
  service.answer = async (_, response) => {
    response.writeHead(200)
    for (; !over; await sleep(1000 / PIECES_A_SECOND)) response.write(chunk({ content: 'слово ' }))
    response.end(chunk({}, 'stop') + sse('[DONE]'))
  }
  const streams = Array.from({ length: STREAMS }, async () => (await (await throughBridge()).toArray()).join('').length)
  const streaming = await type()
  over = true
  const letters = await Promise.all(streams)
  if (Math.min(...letters) < 10_000) throw new Error('A stream stood still')
  return [
    { what: 'First token through the bridge', unit: 'ms', peer: 'straight', ...first, aim: atMostMore(3, 'ms') },
    {
      what: `A key’s echo beside ${STREAMS} streams (99%)`,
      unit: 'ms',
      ours: streaming,
      peer: 'at rest',
      theirs: atRest,
      aim: atMost(20, 'ms'),
    },
  ]
})
