import type { Page } from 'playwright-core'
import { startCommunityService } from '../community/service.ts'
import { createPlace, startApplication } from '../journeys/support/application.ts'
import { startDisplay } from '../journeys/support/display.ts'
import { SETTLED } from '../journeys/support/terminal.ts'
import { atLeast, atMost, benchmark, median, percentile } from './support/measure.ts'

// A chat of ten thousand messages: how it scrolls, and how soon a message stands in it.

const LOBBY = '00000000-0000-4000-8000-000000000001'
const MESSAGES = 10_000
const PICTURES = 300
const SENT = 15

/** Goes up until the first message has come. */
const loadAll = (page: Page) =>
  page.locator('.message-list').evaluate(async (list) => {
    while (list.querySelector('.message-hint')) {
      list.scrollTo(0, 0)
      await new Promise(requestAnimationFrame)
    }
  })

/** How long each picture stood while the list ran from its start. */
const scroll = (page: Page) =>
  page.locator('.message-list').evaluate(async (list, count) => {
    const times: number[] = []
    list.scrollTo(0, 0)
    for (let picture = 0; picture <= count; picture++) {
      list.scrollTop += 150
      times.push(await new Promise<number>(requestAnimationFrame))
    }
    return times.slice(1).map((time, index) => time - times[index]!)
  }, PICTURES)

const send = (page: Page, text: string) =>
  page.evaluate(async (text) => {
    const list = document.querySelector('.message-list')!
    const began = performance.now()
    const key = { key: 'Enter', bubbles: true, cancelable: true }
    document.querySelector('.talk-input textarea')!.dispatchEvent(new KeyboardEvent('keydown', key))
    while (!list.textContent!.includes(text)) await new Promise(requestAnimationFrame)
    return performance.now() - began
  }, text)

await benchmark(async (atEnd) => {
  const service = await startCommunityService()
  atEnd(service.close)
  service.fill(LOBBY, MESSAGES, (seq) => `Сообщение ${seq}. ${'Слова и ещё слова. '.repeat(seq % 12)}`)
  const display = await startDisplay()
  atEnd(display.close)
  const place = createPlace()
  atEnd(place.remove)
  place.write('app/settings.json', SETTLED)
  const { page, quit } = await startApplication({ place, display: display.name, env: service.environment(1) })
  atEnd(quit)
  await page.evaluate(() => yelto.rtConnect(true))
  await page.getByRole('navigation', { name: 'Экраны' }).getByRole('button', { name: /^Чат/ }).click()
  await page.locator('.message-hint').waitFor()
  await loadAll(page)
  const pictures = await scroll(page)

  const sent: number[] = []
  for (let message = 0; message < SENT; message++) {
    const text = `новое ${message}.`
    await page.locator('.talk-input textarea').fill(text)
    sent.push(await send(page, text))
  }

  return [
    {
      what: 'Pictures a second while a chat of 10,000 messages scrolls',
      unit: '1/s',
      ours: (1000 * pictures.length) / pictures.reduce((sum, time) => sum + time, 0),
      aim: atLeast(58, '1/s'),
    },
    { what: 'The longest that one stood, 99%', unit: 'ms', ours: percentile(pictures, 0.99), aim: atMost(34, 'ms') },
    {
      what: 'A message, from Enter until it stands in the chat',
      unit: 'ms',
      ours: median(sent),
      aim: atMost(100, 'ms'),
    },
  ]
})
