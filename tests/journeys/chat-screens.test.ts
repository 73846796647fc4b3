import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { reloadAtWork, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, workspace } from './support/terminal.ts'

const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

const journey = createJourney({ shared: true })
let page: Page

function projectFile(name: string, content: string | Buffer): string {
  const path = join(journey.agents.project, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
  return path
}

beforeAll(async () => {
  projectFile('src/main.ts', 'export const price = 42\n')
  journey.place.write('app/settings.json', { ...SETTLED, uiMode: 'chat' })
  journey.place.write('app/state.json', savedState(workspace('shop', journey.agents.project, [])))
  ;({ page } = await journey.start({ env: journey.agents.env }))
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const input = () => page.getByLabel('Сообщение', { exact: true })
const transcript = () => page.getByRole('region', { name: 'Беседа' })
const turnsEnded = (count: number) =>
  transcript()
    .getByText(/ токенов · /)
    .nth(count - 1)
    .waitFor()

async function newThread() {
  const active = () => page.evaluate(() => localStorage.getItem('yelto.activeThread'))
  const before = await active()
  await page.locator('.sidebar').getByRole('button', { name: 'Новый тред в «shop»' }).click()
  await until('the new thread', async () => (await active()) !== before)
  await page.getByRole('group', { name: 'С чего начать' }).waitFor()
}

async function say(text: string) {
  await input().fill(text)
  await input().press('Enter')
}

/** The blocks of the last message that the stand-in got. */
const lastMessage = () =>
  journey.agents
    .runs('claude')
    .flatMap((run) => run.input().map(({ data }) => JSON.parse(data)))
    .findLast(({ type }) => type === 'user').message.content

/** As the file chooser would. The driver's own way hands over bytes without a path. */
async function pickFile(path: string) {
  const session = await page.context().newCDPSession(page)
  const { result } = await session.send('Runtime.evaluate', { expression: 'document.querySelector(".composer input")' })
  await session.send('DOM.setFileInputFiles', { objectId: result.objectId, files: [path] })
}

/** The stand-in answers with this text. */
async function answerWith(markdown: string) {
  await newThread()
  await say(`файл ${projectFile('answer.md', markdown)}`)
  await turnsEnded(1)
}

test('a thread: folded tools, a permission card, a picture without words', async () => {
  await page.getByRole('main').getByRole('button', { name: 'Новый тред в «shop»' }).click()
  await say('инструмент a; сбой b; инструмент c; сбой d; инструмент e; инструмент f; спроси npm test -- --run')
  const card = page.getByRole('region', { name: 'Выполнить команду' })
  await card.waitFor()
  expect(await card.locator('pre').textContent()).toBe('npm test -- --run')
  expect(await transcript().locator('.chat-row').allTextContents()).toEqual([
    '+5 предыдущих инструментов · 2 с ошибкой',
    // On a busy machine it has a duration too.
    expect.stringMatching(/^Командаf/),
    'Выполняюnpm test -- --run',
  ])

  await say('ещё одно')
  expect([await button('Отправить').count(), await input().inputValue()]).toEqual([0, 'ещё одно'])
  await input().clear()

  // The key for whoever waits leads here from the other mode.
  await page.getByLabel('Режим окна').getByText('Code').click()
  await page.locator('.bell-calls').waitFor()
  await page.keyboard.press('Control+Alt+A')
  await button('Разрешить на сессию').click()
  await turnsEnded(1)
  expect(await transcript().locator('.chat-resolved').textContent()).toMatch(/Разрешено на сессию$/)

  const picture = projectFile('a.png', Buffer.from(PNG, 'base64'))
  await pickFile(picture)
  await button('Отправить').click()
  await turnsEnded(2)
  expect(lastMessage()).toMatchObject([
    { type: 'text', text: 'Смотри вложения.' },
    { type: 'image' },
    { text: `[вложение: a.png, картинка, путь ${picture}]` },
  ])
  await page.locator('.composer .chat-file').waitFor({ state: 'detached' })
})

test('the composer: a suggestion, a mention, the commands, a pasted screenshot', async () => {
  await newThread()
  await input().fill('своё')
  await page.getByRole('group', { name: 'С чего начать' }).getByRole('button').first().click()
  await expect.poll(() => input().inputValue()).toMatch(/^Объясни, как устроен/)
  await page.keyboard.press('Control+Z')
  await expect.poll(() => input().inputValue()).toBe('своё')
  await input().clear()

  await input().focus()
  // In one piece: the list for half of the word could be taken for the one that stays.
  await page.keyboard.insertText('см. @main')
  await page.getByRole('option', { name: 'src/main.ts' }).waitFor()
  await page.keyboard.press('Enter')
  expect([await input().inputValue(), await page.locator('.chat-file').textContent()]).toEqual(['см. ', 'main.ts'])
  await button('Убрать вложение').click()

  await input().fill('/p')
  const commands = page.getByRole('group', { name: 'Общие команды' }).locator('code')
  await expect.poll(() => commands.allTextContents()).toEqual(['/parse-skills', '/plan'])
  await say('/plan корзина')
  await button('Подставить в черновик').click()
  await expect.poll(() => input().inputValue()).toMatch(/^Исследуй проект.*\n\nЗапрос пользователя:\nкорзина$/)

  await input().evaluate((field, png) => {
    const clipboardData = new DataTransfer()
    const bytes = Uint8Array.from(atob(png), (char) => char.charCodeAt(0))
    clipboardData.items.add(new File([bytes], 'image.png', { type: 'image/png' }))
    field.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }))
  }, PNG)
  await page.locator('.chat-file').waitFor()
  await say('вот')
  await turnsEnded(1)
  expect(lastMessage()).toMatchObject([
    { text: 'вот' },
    { source: { media_type: 'image/png' } },
    { text: expect.stringContaining('картинка, путь /') },
  ])
})

test('the end of an answer stays in view until the reader goes up, and a long chat has its beginning', async () => {
  const gap = () => transcript().evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight)
  await newThread()
  const texts = Array.from({ length: 250 }, (_, index) => `скажи строка ${index}`)
  await say(`${texts.join('; ')}; спроси ls; ответь конец`)
  await button('Разрешить').waitFor()
  await until('the end in view', async () => (await gap()) < 4)

  // Opened anew, it is drawn from its end.
  await reloadAtWork(page)
  await button('Разрешить').waitFor()
  const first = transcript().getByText('строка 0', { exact: true })
  expect(await first.count()).toBe(0)
  await transcript().hover()
  await until('the beginning', async () => {
    await page.mouse.wheel(0, -1000)
    return first.count()
  })
  await button('Разрешить').dispatchEvent('click')
  await turnsEnded(1)
  expect(await gap()).toBeGreaterThan(1000)

  await say('ответь снова внизу')
  await turnsEnded(2)
  await until('the end in view again', async () => (await gap()) < 4)

  // Whoever has selected a word of it writes on in the field.
  await transcript().getByText('снова внизу', { exact: true }).dblclick()
  await page.keyboard.type('next')
  expect(await input().inputValue()).toBe('next')
})

test('a thread is renamed, pinned and deleted in the sidebar', async () => {
  await newThread()
  const row = page.locator('.thread-row[data-active]')
  async function choose(name: string) {
    await row.getByRole('button').first().click({ button: 'right' })
    await page.getByRole('menuitem', { name }).click()
  }
  const stored = () => page.evaluate(async () => (await yelto.chatsList())?.find(({ title }) => title === 'Корзина'))

  await choose('Переименовать')
  await page.locator('.ui-label-editor:focus').waitFor()
  await page.keyboard.type('Корзина\n')
  await choose('Закрепить')
  // Until then an older list may still move the row back, which would close its menu.
  await until('the pinned thread', async () => (await stored())?.pinned)
  await page.getByRole('region', { name: 'Закреплённые' }).getByText('Корзина').waitFor()
  await choose('Удалить тред')
  await page.getByRole('menuitem', { name: 'Точно удалить?' }).click()
  await button('Тред без папки').waitFor()
  await until('its removal', async () => !(await stored()))
})

test('Markdown is drawn, runs nothing, and its links to files open a pane', async () => {
  await answerWith(
    [
      '# Итог\n\nСм. snake_case_x, www.ya.ru.\n<b>x</b>\n\n1. раз\n3. три',
      '[x](JaVaScRiPt:window.ran=1) <script>window.ran=1</script><img src=x onerror="window.ran=1">',
      '*a '.repeat(5000),
      `${'*'.repeat(90_000)}x`,
      `${'>'.repeat(1000)} на дне`,
      '[цена](src/main.ts)',
    ].join('\n\n'),
  )
  const answer = transcript().locator('.md')
  expect(await answer.locator('h3').textContent()).toBe('Итог')
  expect(await answer.locator('p').first().textContent()).toBe('См. snake_case_x, www.ya.ru.\n<b>x</b>')
  expect(await answer.locator('ol[start="1"] > li').allTextContents()).toEqual(['раз', 'три'])
  const links = await answer.locator('a').evaluateAll((all) => all.map((a) => [a.textContent, a.getAttribute('href')]))
  expect(links).toEqual([
    ['www.ya.ru', 'https://www.ya.ru'],
    ['x', null],
    ['цена', 'src/main.ts'],
  ])

  const address = page.url()
  await answer.getByText('www.ya.ru', { exact: true }).click({ button: 'middle' })
  await answer.getByText('x', { exact: true }).click()
  await answer.getByText('цена').click()
  await page.getByText('export const price = 42').waitFor()
  const strangers = journey.application.pages().filter((opened) => opened.url().includes('ya.ru'))
  expect([page.url(), strangers.length]).toEqual([address, 0])
  expect(await page.evaluate(() => 'ran' in window)).toBe(false)
})

test('a web address opens in the workspace of the chat, and is seen there', async () => {
  await page.getByLabel('Режим окна').getByText('Chat').click()
  await answerWith('[сайт](http://127.0.0.1:1/a)')
  // In the other place than the settings say.
  await transcript()
    .getByRole('link', { name: 'сайт' })
    .click({ modifiers: ['Control'] })
  await page.locator('.browser-url').getByText('127.0.0.1:1').waitFor()
})

test('in a small window a notice has room for all its lines', async () => {
  const name = 'Аналитик отчётности Приволжского федерального округа'
  await page.evaluate((name) => yelto.agentCreate({ name }), name)
  await page.setViewportSize({ width: 900, height: 600 })
  await page.getByLabel('Режим окна').getByText('Agent').click()
  await page.locator('.sidebar').getByText(name).click()
  const notice = page.getByRole('status').filter({ hasText: 'не видит ни одного проекта' })
  expect(await notice.evaluate((box) => box.scrollHeight - box.clientHeight)).toBe(0)
})

test('a contrast theme of the system leaves the colours that tell what is chosen or at work', async () => {
  const colour = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor)
  const own = await colour()
  await page.emulateMedia({ forcedColors: 'active' })
  expect(await colour()).toBe(own)
})
