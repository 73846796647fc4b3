// Chats and tasks in a stranger's project ask once whether the user trusts it, and take his answer.
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { initRepo } from '#main/base/git/testing'
import { hostileProject } from '../agents/hostile-project.ts'
import { reloadAtWork, until } from './support/application.ts'
import { answerBox, choosePath } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { onScreen, untilTypable } from './support/screen.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const journey = createJourney()

const NOTE = 'Агент работает без настроек проекта'

async function start() {
  const { page } = await journey.start({ env: journey.agents.env })
  return page
}

async function say(page: Page, text: string) {
  // Its last answer can be read before the agent is through, and until then Enter sends nothing.
  await page.getByRole('main').locator('.composer:not([data-busy])').waitFor()
  const input = page.getByLabel('Сообщение', { exact: true })
  await input.fill(text)
  await input.press('Enter')
}
const answered = (page: Page, text: string) =>
  page.getByRole('region', { name: 'Беседа' }).getByText(text, { exact: true }).waitFor()

/** Presses real keys and buttons: they go to the window that has the keyboard, or lies under the pointer. */
const press = (...args: string[]) => onScreen(journey.display, 'xdotool', ...args)

test('a chat works without a stranger’s settings until the user trusts the project, and the question takes no letter', async () => {
  const { project, home } = journey.agents
  initRepo(project, { 'a.txt': '' })
  const { marks } = hostileProject(project, `${home}/marks`)
  journey.place.write('app/settings.json', { ...SETTLED, uiMode: 'chat' })
  journey.place.write('app/state.json', savedState(workspace('shop', project, [])))
  let page = await start()
  await page.getByRole('main').getByRole('button', { name: 'Новый тред в «shop»' }).click()
  const input = page.getByLabel('Сообщение', { exact: true })
  const talk = page.getByRole('region', { name: 'Беседа' })
  const stop = page.getByRole('button', { name: 'Остановить' })
  const dialogs = () => journey.application.pages().filter((each) => each.url().includes('/dialog'))

  await input.fill('ответь раз')
  await untilTypable(page, 'textarea')
  await press('key', 'Return')
  let typed = ''
  const typeOn = async () => {
    typed += 'and so on and on '
    await press('type', '--delay', '60', 'and so on and on ')
  }
  // On a busy machine it takes its time to open.
  await until('the question', async () => {
    await typeOn()
    return dialogs().length === 1
  })
  for (let times = 0; times < 3; times++) await typeOn()
  await until('all that he typed', async () => (await input.inputValue()) === typed)
  expect(dialogs()).toHaveLength(1)
  await talk.getByText('ответь раз', { exact: true }).waitFor()

  // To leave the question is no answer: the message comes back, and the next one asks again.
  await input.fill('и ещё')
  await journey.application.pageWith('/dialog')
  // Right after other keys, Tab would only lead to the next field.
  await page.waitForTimeout(1100)
  const below = await press('getactivewindow')
  await press('key', 'Tab')
  await until('the question with the keyboard', async () => (await press('getactivewindow')) !== below)
  await until('the end of the question', async () => {
    // The browser may still be handing it on to the page.
    await press('key', 'Escape')
    return dialogs().length === 0
  })
  await until('the message', async () => (await input.inputValue()) === 'ответь раз\n\nи ещё')
  await input.fill('ответь раз')
  await input.press('Enter')
  await until('the question again', () => dialogs().length === 1)
  await stop.click()
  await until('the end of the question', () => dialogs().length === 0)
  await until('the message again', async () => (await input.inputValue()) === 'ответь раз')
  await input.press('Enter')
  const question = await answerBox(journey.application, 'Работать без них')
  for (const part of ['Доверяете папке «project»?', '.claude', '.mcp.json', project]) expect(question).toContain(part)
  await answered(page, 'раз')
  await page.getByText(NOTE).waitFor()
  await say(page, 'ответь два')
  await answered(page, 'два')
  await page.getByText(NOTE).waitFor()

  const { id } = await page.evaluate((cwd) => yelto.threadCreate({ engine: 'codex', cwd, title: 'Codex' }), project)
  await page.evaluate((chatId) => yelto.chatSend({ chatId, text: 'ответь три' }), id)
  await expect
    .poll(() => page.evaluate((chatId) => yelto.chatLoad(chatId).then((chat) => chat.meta.lastText), id))
    .toBe('три')
  expect(marks()).toEqual([])
  const ofCodex = `${home}/.codex/config.toml`
  expect(existsSync(ofCodex) && readFileSync(ofCodex, 'utf8')).not.toContain('trust_level')
  await journey.application.quit()

  page = await start()
  await page.locator('.sidebar').getByText('ответь раз').click()
  await say(page, 'ответь четыре')
  await answerBox(journey.application, 'Доверяю')
  await answered(page, 'четыре')
  expect(marks()).toEqual(['claude SessionStart', 'claude server'])
})

const attached = (page: Page) => page.getByRole('main').locator('.composer .chat-file')

async function pastePicture(page: Page) {
  const picture = [...(await page.screenshot({ clip: { x: 0, y: 0, width: 9, height: 9 } }))]
  await page.getByLabel('Сообщение', { exact: true }).evaluate((field, bytes) => {
    const clipboardData = new DataTransfer()
    clipboardData.items.add(new File([new Uint8Array(bytes)], 'a.png', { type: 'image/png' }))
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }))
  }, picture)
  await attached(page).waitFor()
}

/** Waits until the chat's input holds the text, and one picture or none. */
async function inputHolds(page: Page, text: string, pictures: number) {
  const input = page.getByLabel('Сообщение', { exact: true })
  const held = async () => [await input.inputValue(), await attached(page).count()]
  await expect.poll(held, { timeout: 20_000 }).toEqual([text, pictures])
}

test('while the question is open the chat waits, and neither restarts nor other chats lose the message', async () => {
  const { project, home } = journey.agents
  const other = `${home}/other`
  for (const folder of [project, other]) hostileProject(folder, `${home}/marks`)
  journey.place.write('app/settings.json', { ...SETTLED, uiMode: 'chat' })
  journey.place.write('app/state.json', savedState(workspace('shop', project, [])))
  let page = await start()
  await page.getByRole('main').getByRole('button', { name: 'Новый тред в «shop»' }).click()
  await pastePicture(page)
  await say(page, 'ответь раз')
  await journey.application.pageWith('/dialog')
  await page.getByRole('status').getByText('Ждёт вашего ответа. Доверяете папке «project»?').waitFor()
  for (const place of [page.getByRole('main'), page.locator('.sidebar')]) {
    await place.getByText('Ждёт вас', { exact: true }).waitFor()
  }
  expect(await page.evaluate(() => yelto.attentionList())).toMatchObject([{ kind: 'chat', reason: 'question' }])
  for (const _ of ['the next start', 'the one after that']) {
    await journey.application.quit()
    page = await start()
    await inputHolds(page, 'ответь раз', 1)
  }

  // A page that is loaded anew doesn't know that its message is still on its way.
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
  await journey.application.pageWith('/dialog')
  await reloadAtWork(page)
  await inputHolds(page, 'ответь раз', 1)
  await answerBox(journey.application, 'Работать без них')
  await answered(page, 'раз')
  await inputHolds(page, '', 0)
  expect(await page.evaluate(() => yelto.attentionList())).not.toMatchObject([{ reason: 'question' }])

  // The question of the next project is left open while he looks at another chat.
  await page.evaluate(async (cwd) => {
    for (const title of ['Первый', 'Второй']) await yelto.threadCreate({ cwd, title })
  }, other)
  const open = (title: string) => {
    const row = page
      .locator('.sidebar')
      .getByRole('button')
      .filter({ has: page.getByText(title, { exact: true }) })
    return until(`the chat ${title}`, async () => {
      // A row that has just moved under the pointer takes no click.
      await row.click()
      return (await row.getAttribute('aria-current')) === 'true'
    })
  }

  await open('Первый')
  await pastePicture(page)
  await say(page, 'ответь раз')
  const question = await journey.application.pageWith('/dialog')
  await page.getByLabel('Сообщение', { exact: true }).fill('и ещё')
  await open('Второй')
  await inputHolds(page, '', 0)
  await until('the end of the question', async () => {
    await question.keyboard.press('Escape').catch(() => {})
    return question.isClosed()
  })
  await open('Первый')
  await inputHolds(page, 'ответь раз\n\nи ещё', 1)
})

test('nothing is asked in a folder that the user began here, or chose while it was empty; elsewhere, each by itself', async () => {
  const { project, home } = journey.agents
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState({ ...workspace('w1', '', []), folderSetupPending: true }))
  const page = await start()
  const folder = page.getByRole('region', { name: 'Папка проекта' })
  const begun = await until('the folder of the project', async () => {
    const text = await folder.locator('small + span').innerText()
    return text.startsWith('/') && text
  })
  // An empty one goes when another is chosen.
  writeFileSync(`${begun}/notes.md`, '')
  const empty = `${home}/empty`
  mkdirSync(empty)
  await folder.getByRole('button', { name: 'Выбрать папку' }).click()
  await choosePath(journey.application, empty, 'folder')
  await folder.waitFor({ state: 'detached' })

  for (const cwd of [begun, empty]) {
    writeFileSync(`${cwd}/CLAUDE.md`, 'Отвечай кратко.')
    writeFileSync(`${cwd}/.mcp.json`, '{}')
    const send = async (root: string) => {
      const { id } = await yelto.threadCreate({ cwd: root })
      return yelto.chatSend({ chatId: id, text: 'ответь раз' })
    }
    expect(await page.evaluate(send, cwd)).toMatchObject({ ok: true })
  }

  // A double click answers one question, not the one behind it.
  const folders = ['one', 'two'].map((name) => `${project}/${name}`)
  for (const folder of folders) {
    initRepo(folder, { 'a.txt': '' })
    hostileProject(folder, `${home}/marks`)
  }
  await page.evaluate(async (all) => {
    for (const cwd of all) {
      const { id } = await yelto.threadCreate({ cwd })
      void yelto.chatSend({ chatId: id, text: 'привет' })
    }
  }, folders)
  const box = await journey.application.pageWith('/dialog')
  const button = box.getByRole('button', { name: 'Доверяю' })
  await button.and(box.locator(':enabled')).waitFor()
  const { x, y, width, height } = (await button.boundingBox())!
  const corner = await box.evaluate(() => [screenX + outerWidth - innerWidth, screenY + outerHeight - innerHeight])
  const place = [corner[0]! + x + width / 2, corner[1]! + y + height / 2].map((each) => String(Math.round(each)))
  await press('mousemove', ...place, 'click', '--repeat', '2', '--delay', '250', '1')
  await until('the end of the first question', () => box.isClosed())
  expect(await answerBox(journey.application, 'Работать без них')).toContain('Доверяете папке')
})
