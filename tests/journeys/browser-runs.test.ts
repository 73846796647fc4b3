import { createServer, type IncomingMessage } from 'node:http'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { closeServer, listenOn } from '#main/base/http/testing'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney()

/** What the model does on the demo page, by what it can see there. */
function decide(page: string) {
  const refOf = (name: string) => new RegExp(`"${name}".*?\\b(e\\d+)`).exec(page)?.[1]
  const open = refOf('Записаться')
  if (open) return { action: 'click', ref: open }
  const filled = page.slice(page.indexOf('Уже сделано'))
  const field = ['Имя', 'Город'].find((name) => !filled.includes(`Заполнить «${name}»`))
  if (field) return { action: 'fill', ref: refOf(field), input: field }
  return { action: 'click', ref: refOf('Отправить') }
}

/** A model server as people run it on their own computers. */
async function startModel() {
  const answer = async (request: IncomingMessage) => {
    if (request.url === '/v1/models') return { data: [{ id: 'small-model' }] }
    const { messages } = JSON.parse(await text(request))
    const content = `Думаю так: ${JSON.stringify({ ...decide(messages[1].content), confidence: 0.9 })}`
    return { choices: [{ message: { content } }], usage: { prompt_tokens: 100, completion_tokens: 10 } }
  }
  const server = createServer(async (request, response) => response.end(JSON.stringify(await answer(request))))
  const url = `http://127.0.0.1:${await listenOn(server)}`
  onTestFinished(() => closeServer(server))
  return url
}

test('a model on this computer steers a page to the result', async () => {
  const address = await startModel()
  const pane = { id: 'b', agent: 'browser', title: 'Браузер', browser: { scope: 'workspace' } }
  journey.place.write('app/settings.json', { ...SETTLED, browserHomepage: 'about:blank' })
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, [pane])))
  const { page } = await journey.start()

  await page.getByRole('button', { name: 'Ещё', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Быстрый браузер — локальная модель' }).click()
  await page.getByText('Локальная модель ещё не установлена').waitFor()
  const demo = page.getByRole('button', { name: 'Попробовать на демо' })
  expect(await demo.isDisabled()).toBe(true)
  await page.getByRole('button', { name: 'Указать адрес' }).click()
  await page.getByRole('textbox', { name: 'Адрес локальной модели' }).fill(address)
  await page.getByRole('textbox', { name: 'Адрес локальной модели' }).press('Enter')
  await page.getByText('small-model · локально').waitFor()

  await demo.click()
  await page.getByText('Готово · результат проверен').waitFor({ timeout: 60_000 })
  await page.getByText('Шаги · 4 быстрых решения').waitFor()
})
