import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { type BareBrowser, startBareBrowser } from './support/bare-browser.ts'
import { benchmark, sideBySide } from './support/measure.ts'

const ROUNDS = 5
const ROUND_TRIPS = 300
const MESSAGES = 10_000

/** Functions of the page that asks: one question after the other, and very many at once. */
interface Asking {
  roundTrip(): Promise<number>
  perSecond(): Promise<number>
}

/** The least that a page can do to ask a program outside the browser. */
async function connectBare({ devtools, page }: BareBrowser): Promise<Asking> {
  const { targetInfos } = await devtools.send('Target.getTargets')
  const { targetId } = targetInfos.find(({ type }) => type === 'page')!
  const { sessionId } = await devtools.send('Target.attachToTarget', { targetId, flatten: true })
  const session = devtools.session(sessionId)
  await session.send('Runtime.enable')
  await session.send('Runtime.addBinding', { name: 'ask' })
  session.on('Runtime.bindingCalled', ({ payload }) => {
    void session.send('Runtime.evaluate', { expression: `answer(${payload})` })
  })
  await page.evaluate(() => {
    const scope = globalThis as unknown as {
      ask(id: string): void
      answer(id: number): void
      question(): Promise<void>
    }
    const waiting = new Map<number, () => void>()
    let lastId = 0
    scope.answer = (id) => {
      waiting.get(id)?.()
      waiting.delete(id)
    }
    scope.question = () =>
      new Promise((resolve) => {
        waiting.set(++lastId, resolve)
        scope.ask(String(lastId))
      })
  })
  return askingWith((expression) => page.evaluate(expression), 'question()')
}

const askingWith = (evaluate: (expression: string) => Promise<unknown>, question: string): Asking => ({
  roundTrip: async () =>
    (await evaluate(`(async () => {
      const startedAt = performance.now()
      for (let n = 0; n < ${ROUND_TRIPS}; n++) await ${question}
      return (performance.now() - startedAt) / ${ROUND_TRIPS}
    })()`)) as number,
  perSecond: async () =>
    (await evaluate(`(async () => {
      const startedAt = performance.now()
      await Promise.all(Array.from({ length: ${MESSAGES} }, () => ${question}))
      return ${MESSAGES} / (performance.now() - startedAt) * 1000
    })()`)) as number,
})

await benchmark(async (atEnd) => {
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  const browser = await startBareBrowser(display.name)
  atEnd(browser.close)
  const application = await startApplication({ place, display: display.name })
  atEnd(application.quit)

  const bare = await connectBare(browser)
  const ours = askingWith((expression) => application.page.evaluate(expression), 'yelto.appVersion()')
  const roundTrip = await sideBySide(ROUNDS, ours.roundTrip, bare.roundTrip)
  const perSecond = await sideBySide(ROUNDS, ours.perSecond, bare.perSecond)

  return [
    { what: 'Question of a page and its answer', unit: 'ms', peer: 'bare binding', ...roundTrip },
    { what: 'Questions answered a second', unit: '/s', peer: 'bare binding', ...perSecond },
  ]
})
