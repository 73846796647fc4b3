import { resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import type { ChatEventBody } from '#shared/programs/chats'
import { createAgentHome } from '../agents/home.ts'
import { createPlace, type Place, startApplication, until } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { atMost, benchmark, percentile } from './support/measure.ts'
import type { Figure } from './support/table.ts'

const CHATS = 8
const PIECES_A_SECOND = 200
const MEASURED_S = 8
const EVENTS = 4000
/** What the application does in the background after its start, or after a chat's opening, is over by then. */
const REST_MS = 2000
const LAST_WORDS = 'Конец беседы'

const ANSWER = `Нашёл причину: **скидка** считалась в \`cart.ts\` дважды.

1. Убрал повторный вызов.
2. Добавил [тест](src/cart.test.ts).

\`\`\`ts
const total = price * (1 - discount)
\`\`\``

function step(turnId: string, id: string): ChatEventBody[] {
  return [
    { type: 'tool.start', turnId, toolId: id, name: 'Read', verb: 'Читаю', arg: `src/cart/${id}.ts` },
    { type: 'tool.finish', turnId, toolId: id, ok: true, text: 'export const price = 42\n'.repeat(40) },
    { type: 'text.final', turnId, msgId: id, text: ANSWER },
  ]
}

const turn = (turnId: string, events: ChatEventBody[]): ChatEventBody[] => [
  { type: 'turn.start', turnId, text: 'Почему корзина считает неверно?' },
  ...events,
  { type: 'turn.end', turnId, status: 'ok', text: LAST_WORDS },
]

const times = (count: number, make: (id: string) => ChatEventBody[]) =>
  Array.from({ length: Math.floor(count) }, (_, index) => make(`n${index}`)).flat()

const answer = (text: string) => turn('t', [{ type: 'text.final', turnId: 't', msgId: 'm', text }])

const STORED: Record<string, ChatEventBody[]> = {
  '4,000 events in 800 turns': times(EVENTS / 5, (id) => turn(id, step(id, id))),
  '4,000 events in one turn': turn(
    't',
    times((EVENTS - 2) / 3, (id) => step('t', id)),
  ),
  '90,000 unmatched stars': answer('*a '.repeat(90_000)),
  '1,000 nested quotes': answer(`${'>'.repeat(1000)} на дне`),
}

function store(place: Place): void {
  for (const [index, [title, events]] of Object.entries(STORED).entries()) {
    const id = `stored-${index}`
    const meta = { id, kind: 'thread', title, cwd: place.home, engine: 'claude', createdAt: 1, updatedAt: 1 }
    place.write(`threads/${id}/meta.json`, meta)
    const lines = events.map((event, ts) => `${JSON.stringify({ ...event, chatId: id, ts: ts + 1 })}\n`)
    place.write(`threads/${id}/events.jsonl`, lines.join(''))
  }
}

const rowOf = (page: Page, title: string) => page.locator('.thread-row > button', { hasText: title })

/** From the click to the picture that has the chat's last words. */
const openingMs = (page: Page, title: string): Promise<number> =>
  rowOf(page, title).evaluate(async (row: HTMLElement, words) => {
    const startedAt = performance.now()
    row.click()
    do await new Promise(requestAnimationFrame)
    while (!document.querySelector('.chat-turn:last-child')?.textContent?.includes(words))
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - startedAt
  }, LAST_WORDS)

/** Each piece has the time at which its program wrote it. */
const watchStream = (page: Page) =>
  page.evaluate(async (limitMs) => {
    const shown = () => document.querySelector('.chat-turn:last-child .md')?.textContent ?? ''
    const delays: number[] = []
    let pictures = 0
    let read = shown().length
    const startedAt = performance.now()
    for (; performance.now() - startedAt < limitMs; pictures++) {
      await new Promise(requestAnimationFrame)
      // Sizes are reported when all the callbacks of a picture have run, the application's too.
      await new Promise<void>((resolve) => {
        const sizes = new ResizeObserver(() => resolve(sizes.disconnect()))
        sizes.observe(document.body)
      })
      const text = shown()
      // Runs once the page has painted what it had at this moment.
      setTimeout(() => {
        for (const [, at] of text.slice(read).matchAll(/@(\d+)/g)) delays.push(Date.now() - Number(at))
        read = text.length
      })
    }
    return { delays, rate: (pictures / (performance.now() - startedAt)) * 1000 }
  }, MEASURED_S * 1000)

async function streaming(page: Page, cwd: string): Promise<Figure[]> {
  const sendAll = (text: string) =>
    page.evaluate(async (text) => {
      const chats = (await yelto.chatsList()).filter(({ title }) => title.startsWith('stream'))
      await Promise.all(chats.map(({ id }) => yelto.chatSend({ chatId: id, text })))
    }, text)
  for (let index = 0; index < CHATS; index++) {
    await page.evaluate((spec) => yelto.threadCreate(spec), { cwd, title: `stream ${index}` })
  }
  // The start of eight programs is not what is measured.
  await sendAll('ответь готов')
  await until(
    'all programs',
    async () => (await page.locator('.thread-row > button', { hasText: 'готов' }).count()) === CHATS,
  )
  await until('their rest', async () => (await page.locator('.thread-row .ui-spinner').count()) === 0)
  await rowOf(page, 'stream 0').click()
  await sendAll(`поток ${PIECES_A_SECOND * (MEASURED_S + 4)} ${PIECES_A_SECOND}`)
  await page.locator('.chat-turn:last-child .md', { hasText: '100@' }).waitFor()
  const { delays, rate } = await watchStream(page)
  const what = `${CHATS} chats at ${PIECES_A_SECOND} pieces a second`
  return [
    // A screen of 60 Hz loses one now and then whatever the page does.
    { what: `${what}: pictures`, unit: '/s', ours: rate, aim: { text: '≥ 59 /s', reached: (ours) => ours >= 59 } },
    { what: `${what}: shown, median`, unit: 'ms', ours: percentile(delays, 0.5) },
    { what: `${what}: shown, 99%`, unit: 'ms', ours: percentile(delays, 0.99), aim: atMost(50, 'ms') },
  ]
}

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const agents = createAgentHome()
  atEnd(agents.remove)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', { ...SETTLED, uiMode: 'chat' })
  store(place)
  // Bundled, the home no longer lies beside its stand-ins.
  const env = { ...agents.env, PATH: `${resolve('tests/agents')}:${process.env.PATH}` }
  const application = await startApplication({ place, display: display.name, env })
  atEnd(application.quit)
  const { page } = application
  await page.getByText('Недавние').waitFor()
  await sleep(REST_MS)

  const figures: Figure[] = []
  for (const title of Object.keys(STORED)) {
    figures.push({ what: `opening ${title}`, unit: 'ms', ours: await openingMs(page, title), aim: atMost(300, 'ms') })
    // The chat's earlier events are still on their way.
    await sleep(REST_MS)
  }
  return [...figures, ...(await streaming(page, agents.project))]
})
