import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { picture } from '../journeys/support/media-files.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { watchEchoes } from './support/echoes.ts'
import { atMost, benchmark, median, percentile, sideBySide } from './support/measure.ts'
import { stateOfShells } from './support/saved-state.ts'

// A very large catalog: typing in a terminal while it comes, then a search through it.

const ITEMS = 20_000
/** A small picture, made as heavy as usual by what follows its end. */
const ICON = Buffer.concat([await picture(28, 28), Buffer.alloc(1000)]).toString('base64')
const ROUNDS = 3
const KEYS_AT_REST = 120
const WORDS = ['база', 'браузер', 'почта', 'графики', 'заметки', 'макеты', 'поиск', 'журналы']
/** Each further digit leaves fewer items, and each taken back brings some again. */
const SOUGHT = ['7193', '1234', '5501']
const RESULTS_MS = 250

function catalogText(version: number): string {
  const items = Array.from({ length: ITEMS }, (_, at) => {
    const word = WORDS[at % WORDS.length]!
    return {
      id: `mcp:bench/${at}`,
      kind: 'mcp',
      slug: `bench-${at}`,
      title: { en: `Server ${at}`, ru: `Сервер ${at}` },
      summary: { ru: `${word} и ещё кое-что для агентов, ${WORDS[(at * 7) % WORDS.length]}` },
      icon: `data:image/png;base64,${ICON}`,
      category: 'development',
      tags: ['development', word],
      vendor: { name: `Издатель ${at % 900}`, verified: true },
      popularity: { stars: (at * 7919) % 100_000 },
      install: { via: 'mcp-add-json', mcpJson: { command: 'npx', args: ['-y', `bench-${at}@1.0.0`] } },
    }
  })
  const head = { version: String(version), generatedAt: '2026-01-02T03:04:05Z', schema: 'yelto-library-catalog/1' }
  return JSON.stringify({ ...head, categories: ['development'], items })
}

/** Reads a new catalog as the library does; answers how long it took. */
const readCatalog = (page: Page) =>
  page.evaluate(async () => {
    const startedAt = performance.now()
    const reply = await yelto.catalogRefresh()
    if (reply?.source !== 'network') throw new Error(`No catalog came: ${reply?.error}`)
    let items = 0
    for (let part = 0; part < reply.parts; part++) {
      items += JSON.parse((await yelto.catalogPart(reply.copy, part)) ?? '[]').length
    }
    if (items !== 20_000) throw new Error(`${items} items came`)
    return performance.now() - startedAt
  })

/** From each key of the search to the picture with its results. */
async function searchDelays(page: Page): Promise<number[]> {
  await page.getByRole('button', { name: 'Библиотека', exact: true }).click()
  await page.getByText(`· ${ITEMS} позиций`).waitFor()
  const field = page.getByPlaceholder('Поиск по названию и описанию…')
  await field.click()
  await page.evaluate(() => {
    const scope = globalThis as typeof globalThis & { searched: number[]; pressedAt: number }
    scope.searched = []
    addEventListener('keydown', ({ timeStamp }) => Object.assign(scope, { pressedAt: timeStamp }), true)
    const cards = document.querySelector('.lib-card')!.parentElement!
    new MutationObserver(() => {
      const { pressedAt } = scope
      requestAnimationFrame(() => {
        if (!pressedAt || pressedAt !== scope.pressedAt) return
        scope.pressedAt = 0
        scope.searched.push(performance.now() - pressedAt)
      })
    }).observe(cards, { childList: true, subtree: true, characterData: true })
  })
  for (const digits of SOUGHT) {
    for (const key of [...digits, ...Array.from(digits, () => 'Backspace')]) {
      await page.keyboard.press(key)
      await sleep(RESULTS_MS)
    }
  }
  return page.evaluate(() => (globalThis as typeof globalThis & { searched: number[] }).searched)
}

await benchmark(async (atEnd) => {
  // Made before, so that the service takes no time from what is measured.
  const texts = Array.from({ length: ROUNDS }, (_, version) => Buffer.from(catalogText(version)))
  let asked = 0
  const service = createServer((_request, answer) => answer.end(texts[asked++ % ROUNDS])).listen(0, '127.0.0.1')
  atEnd(() => service.close())
  await once(service, 'listening')
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/state.json', stateOfShells(place.home, 1, 1))
  // Drawn with elements, so that the page can tell what is on the screen.
  place.write('app/settings.json', { ...SETTLED, renderer: 'dom' })
  const env = { YELTO_CATALOG_URL: `http://127.0.0.1:${(service.address() as AddressInfo).port}/catalog` }
  const { page, quit } = await startApplication({ place, display: display.name, env })
  atEnd(quit)
  const echoes = await watchEchoes(page, 'w1p1')
  await echoes.focus()

  await echoes.typeKeys(KEYS_AT_REST)
  const atRest = percentile(await echoes.take(), 0.99)

  const text = String(texts[0])
  const parse = async () => {
    const startedAt = performance.now()
    JSON.parse(text)
    return performance.now() - startedAt
  }
  const whole = await sideBySide(ROUNDS, () => echoes.typeDuring(readCatalog(page)), parse)
  const delays = await echoes.take()
  const searches = await searchDelays(page)
  return [
    {
      what: `A catalog of ${Math.round(texts[0]!.length / 1e6)} MB, fetched and handed to the page`,
      unit: 'ms',
      peer: 'parsed once',
      ...whole,
    },
    {
      what: 'Key echo meanwhile, 99%',
      unit: 'ms',
      ours: percentile(delays, 0.99),
      peer: 'at rest',
      theirs: atRest,
      aim: atMost(50, 'ms'),
    },
    { what: 'Search, middle key', unit: 'ms', ours: median(searches) },
    { what: 'Search, slowest key', unit: 'ms', ours: Math.max(...searches), aim: atMost(50, 'ms') },
  ]
})
