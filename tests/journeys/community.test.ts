import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startCommunityService } from '../community/service.ts'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { drawn } from './support/screen.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, workspace } from './support/terminal.ts'

// Two users with an application each meet on a community service.

const LOBBY = '00000000-0000-4000-8000-000000000001'
/** A key in Anna's texts, which may not leave the machine. */
const SECRET = `sk-ant-api03-${'Ab3dEf6h'.repeat(12)}`

const users = { anna: createJourney({ shared: true }), boris: createJourney({ shared: true }) }
/** Anna again, who finds a long chat when she comes. */
const later = createJourney()
let service: Awaited<ReturnType<typeof startCommunityService>>
let anna: Page
let boris: Page

async function come({ place, start }: typeof later, user: number, ...more: object[]): Promise<Page> {
  place.write('app/settings.json', SETTLED)
  place.write('app/state.json', savedState(workspace('Проект', place.home, [shellPane('p1')]), ...more))
  const { page } = await start({ env: service.environment(user) })
  await page.evaluate(() => yelto.rtConnect(true))
  return page
}

beforeAll(async () => {
  service = await startCommunityService()
  ;[anna, boris] = await Promise.all([come(users.anna, 1), come(users.boris, 2)])
})
afterAll(() => service.close())

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const messages = (page: Page) => page.getByRole('region', { name: 'Сообщения' })
const message = (page: Page, text: string) => messages(page).getByRole('article').filter({ hasText: text })
const chatRow = (page: Page, text: string) =>
  page.getByRole('region', { name: 'Чаты' }).locator('.talk-chat', { hasText: text })
const field = (page: Page) => page.getByRole('textbox', { name: 'Сообщение' })

async function openMessenger(page: Page) {
  await page.getByRole('navigation', { name: 'Экраны' }).getByRole('button', { name: /^Чат/ }).click()
  await page.getByPlaceholder('Поиск чатов').waitFor()
}

/** Until then the field is still that of the chat before. */
const chatOpens = (page: Page, title: string) => page.locator('.talk-head').getByText(title).first().waitFor()

/** The number of the message at the upper edge. */
const firstSeen = (page: Page) =>
  messages(page).evaluate((box) => {
    const edge = box.getBoundingClientRect().top
    const drawn = [...box.querySelectorAll<HTMLElement>('[data-seq]')]
    return Number(drawn.find((each) => each.getBoundingClientRect().bottom > edge)?.dataset.seq)
  })

async function write(page: Page, text: string) {
  await field(page).fill(text)
  await field(page).press('Enter')
}

test('what is written without a connection arrives once, and what was typed meanwhile stays', async () => {
  // The dock beside the terminals.
  await field(anna).fill('раз')
  await service.close()
  await anna.getByRole('img', { name: 'нет связи с сервером сообщества' }).waitFor()
  await field(anna).press('Enter')
  await field(anna).pressSequentially(', два')
  await service.reopen()
  await message(boris, 'раз').waitFor()
  await expect.poll(() => field(anna).inputValue()).toBe(', два')
  expect(await message(boris, 'раз').count()).toBe(1)
})

test('two users talk: directly, in a group, with a picture, an answer, a change and a reaction', async () => {
  await openMessenger(anna)
  await button(anna, 'Написать лично: @boris').click()
  await chatOpens(anna, '@boris')
  await write(anna, 'привет, смотри')
  await boris
    .getByRole('navigation', { name: 'Экраны' })
    .getByRole('button', { name: /^Чат\s*1$/ })
    .waitFor()
  await openMessenger(boris)
  await chatRow(boris, 'привет, смотри').click()

  const picture = await anna.screenshot({ clip: { x: 0, y: 0, width: 300, height: 200 } })
  await field(anna).fill('вот экран')
  await anna
    .locator('.talk-composer input[type=file]')
    .setInputFiles({ name: 'экран.png', mimeType: 'image/png', buffer: picture })
  const shown = message(boris, 'вот экран').getByRole('img', { name: 'экран.png' })
  await until('the picture', () => shown.evaluate((image: HTMLImageElement) => image.naturalWidth === 300))

  await message(boris, 'привет, смотри').hover()
  await button(boris, 'Ответить').click()
  await write(boris, 'вижу')
  await message(anna, 'вижу').getByText('@anna: привет, смотри').waitFor()
  await message(boris, 'вижу').last().hover()
  await button(boris, 'Изменить').click()
  await expect.poll(() => field(boris).inputValue()).toBe('вижу')
  await write(boris, 'вижу, красиво')
  await message(anna, 'вижу, красиво')
    .getByText(/^изм\. /)
    .waitFor()
  await message(anna, 'вижу, красиво').hover()
  await button(anna, '🔥').click()
  await message(boris, 'вижу, красиво').getByText('🔥 1').waitFor()

  await button(anna, 'Создать').click()
  await anna.getByRole('radio', { name: 'Группа' }).click()
  await anna.getByLabel('Название').last().fill('Клуб')
  await anna.getByRole('dialog').getByRole('button', { name: 'Создать' }).click()
  await chatOpens(anna, 'Клуб')
  await write(anna, `ключ ${SECRET} лежит в ${users.anna.place.home}/ключ`)
  await button(boris, 'Каталог открытых групп и комнат').click()
  await button(boris, 'Вступить').click()
  await message(boris, 'лежит в').waitFor()
  expect(service.log.join('\n')).not.toContain(SECRET)
  expect(service.log.join('\n')).not.toContain(users.anna.place.home)
})

test('a pane is shown live in a room, and takes a suggestion without running it', async () => {
  await screenShows(anna, 'p1', /[$#]$/)
  await openMessenger(anna)
  await button(anna, 'Создать').click()
  await anna.getByLabel('Название').last().fill('Вечер')
  await anna.getByRole('dialog').getByRole('button', { name: 'Создать' }).click()
  await button(anna, 'Выложить панель').click()
  await button(anna, '📁 Проект · Терминал').click()
  await button(anna, 'Показать экран').click()

  await openMessenger(boris)
  await button(boris, 'Каталог открытых групп и комнат').click()
  await boris.getByRole('listitem').filter({ hasText: 'Вечер' }).getByRole('button', { name: 'Вступить' }).click()
  const card = boris.getByRole('article', { name: 'Терминал' })
  await anna.evaluate((secret) => yelto.ptyInput('p1', `echo живой; echo ${secret}\r`), SECRET)
  await card.getByText('живой').waitFor()
  // The shell takes the next text at its prompt.
  await screenShows(anna, 'p1', /^живой\n[\s\S]*[$#]$/m)

  await button(boris, 'Предложить промпт').click()
  await boris.getByLabel('Промпт', { exact: true }).fill('touch /tmp/x1\ntouch /tmp/x2')
  await button(boris, 'Предложить').click()
  await button(anna, 'Вставить в панель (без Enter)').click()
  await screenShows(anna, 'p1', 'touch /tmp/x2')
  await button(anna, 'Скрыть экран').click()
  await card.getByText('Владелец не показывает экран.').waitFor()
  // The owner decides when the prompt is sent off.
  expect(await screenOf(anna, 'p1')).toMatch(/touch \/tmp\/x2$/)
  // All that was shown has arrived by now.
  expect(service.log.join('\n')).not.toContain(SECRET)
})

test('a rated game with clocks is played to its end', async () => {
  const pages = [anna, boris] as const
  for (const page of pages) {
    await page.getByRole('navigation', { name: 'Экраны' }).getByRole('button', { name: 'Игры' }).click()
    await page.getByRole('radio', { name: 'Крестики-нолики' }).click()
    await page.getByRole('radio', { name: 'Люди' }).click()
    await page.getByRole('radiogroup', { name: 'Контроль времени' }).getByRole('radio').nth(1).click()
    await button(page, 'Найти соперника · Крестики-нолики').click()
    // The player who looks for an opponent first has the first move.
    await page.getByRole('grid').or(page.getByText('Ищем')).first().waitFor()
  }
  for (const [index, cell] of [1, 4, 2, 5, 3].entries()) {
    const page = pages[index % 2]!
    await page.locator(`.game-board [role="gridcell"][aria-disabled="false"][aria-label^="клетка ${cell}"]`).click()
  }
  const result = (page: Page) => page.getByRole('region', { name: 'Итог партии' })
  await until('the victory', async () => /Победа.*1016/s.test(await result(pages[0]).innerText()))
  await until('the defeat', async () => /Поражение.*984/s.test(await result(pages[1]).innerText()))
})

test('no frame of the service breaks a view, and the place in a long chat stays when older messages come', async () => {
  service.fill(LOBBY, 200, (seq) => `сообщение ${seq} ${'и ещё '.repeat(seq % 30)}`)
  const anna = await come(later, 1)
  await openMessenger(anna)
  await message(anna, 'сообщение 20').first().waitFor()
  const odd = { toString: 1, valueOf: 1, id: {}, seq: 'x' }
  const long = 'ы'.repeat(200_000)
  for (const t of [
    'welcome',
    'msg',
    'msg.update',
    'chat',
    'presence',
    'profile',
    'match',
    'room.item',
    'typing',
    '__proto__',
  ]) {
    for (const value of [null, odd, [odd], long]) {
      const fields = ['msg', 'chat', 'user', 'profile', 'match', 'item', 'status', 'me'].map((name) => [name, value])
      if (t !== 'welcome') service.push([1], { ...Object.fromEntries(fields), t })
    }
  }
  const seq = service.chats.get(LOBBY)!.messages.length + 1
  const msg = {
    chat: LOBBY,
    id: 'm',
    seq,
    author: 2,
    at: 1e300,
    text: `<img src=x onerror=alert(1)>${long}`,
    card: odd,
  }
  service.push([1], { t: 'msg', msg })
  await message(anna, '<img src=x').waitFor()

  const list = messages(anna)
  const height = await list.evaluate((box) => {
    box.scrollTo(0, 0)
    return box.scrollHeight
  })
  await until('older messages', () => list.evaluate((box, before) => box.scrollHeight > before + 1000, height))
  // The last fifty were loaded at first.
  expect(Math.abs((await firstSeen(anna)) - (seq - 50))).toBeLessThanOrEqual(2)
})

test('whoever looks into another workspace finds the place in a chat again', async () => {
  const chat = { id: 'c1', agent: 'community', title: 'Чат' }
  service.fill(LOBBY, 60, (seq) => `строка ${seq}`)
  const anna = await come(later, 1, workspace('Беседа', later.place.home, [chat]))
  const open = (name: string) => anna.locator('.ws-name', { hasText: name }).click()
  // The dock shows the same chat.
  await button(anna, 'Свернуть').click()
  await open('Беседа')
  await message(anna, 'строка').last().waitFor()
  const last = await firstSeen(anna)
  await messages(anna).evaluate((box) => box.scrollBy(0, -800))
  let read = last
  await until('earlier messages at rest', async () => {
    const before = read
    await drawn(anna)
    read = await firstSeen(anna)
    return read < last && read === before
  })

  await open('Проект')
  await messages(anna).waitFor({ state: 'hidden' })
  service.act(2, { t: 'send', chat: LOBBY, id: 'late', text: 'новое' })
  await open('Беседа')
  await messages(anna).waitFor()
  await drawn(anna)
  expect(Math.abs((await firstSeen(anna)) - read)).toBeLessThanOrEqual(2)
})
