// An agent with the tools that its program was given, and an Android phone behind the real adb.

import sharp from 'sharp'
import { beforeEach, expect, test } from 'vitest'
import { installScrcpy, uiDump } from '../phones/android/index.ts'
import { createAgentUser } from './support/agents.ts'
import { createAndroid } from './support/android.ts'
import { SETTLED } from './support/terminal.ts'
import { createToolAgents } from './support/tool-agents.ts'

/** A message to the scrcpy server that pastes a text, which follows this much. */
const PASTE = { kind: 9, head: 14 }

/** A game draws its texts itself, so that only the picture has them. At half the size a busy machine reads it in time. */
const GAME = `<svg xmlns="http://www.w3.org/2000/svg" width="540" height="1200" viewBox="0 0 1080 2400"><rect width="100%" height="100%" fill="#fff"/>
  <text x="200" y="1200" font-size="100" font-family="sans-serif">Новая игра</text></svg>`

const android = createAndroid()
const user = createAgentUser()
const startAgent = createToolAgents(user)

const chatWith = (typed: string) =>
  uiDump('org.demo.app', [
    { kind: 'TextView', at: [40, 100, 300, 180], text: 'Чат' },
    { kind: 'EditText', at: [40, 2200, 880, 2320], text: typed, hint: 'Сообщение', id: 'input' },
    { kind: 'Button', at: [900, 2200, 1060, 2320], text: 'Отправить' },
  ])

beforeEach(async () => {
  android.phone.dump = chatWith('Сообщение')
  android.phone.onControl = (message) => {
    if (message[0] === PASTE.kind) android.phone.dump = chatWith(message.subarray(PASTE.head).toString())
  }
  await android.adb.plug(android.phone)
  installScrcpy(user.path('.yeltocode'))
  user.write('.yeltocode/phone/prefs.json', { used: true })
  user.write('.config/YeltoCode/settings.json', { ...SETTLED, browserMcp: false, hostingMcp: false })
})

test('an agent reads the screen, types, taps and asks the human, and the shell runs no word of it', async () => {
  const page = await user.start(android.adb.env)
  const use = await startAgent()
  const say = async (tool: string, input?: object) => (await use(`phone_${tool}`, input))[0]!.text
  expect((await say('snapshot')).split('\n')).toEqual([
    'Телефон: Тестовый телефон (TEST0001)',
    'app: org.demo.app · 1080×2400',
    'e1 text "Чат"',
    'e2 field "Сообщение"',
    'e3 btn "Отправить"',
  ])
  expect(await say('type', { into: 'Сообщение', text: 'привет' })).toBe(
    'ввёл 6 симв. в e2\napp: org.demo.app · изменения\n~ e2 field "Сообщение" ="привет"',
  )
  expect(await say('do', { steps: [{ type: 'да', into: 'e2' }, { press: 'NOPE' }] })).toMatch(
    /^Ошибка bad_args: шаг 2 не выполнен: нет кнопки «NOPE»\nсделано: ввёл 2 симв\. в e2\n/,
  )

  // The phone moves: what was done counts all the same.
  android.phone.dump = undefined
  android.phone.control.length = 0
  expect(await say('tap', { x: 980, y: 2260 })).toMatch(/^нажал \(980,2260\)\n/)
  await expect.poll(() => android.phone.control.map((message) => message.slice(20, 36))).toContain('0000020b000004b5')
  await expect.poll(() => android.phone.touched).toBe(false)
  android.phone.dump = chatWith('')

  const request = page.getByRole('alert').filter({ hasText: 'Агент просит: введи код' })
  const [answer] = await Promise.all([
    say('ask_human', { reason: 'введи код' }),
    request.getByRole('button', { name: 'Готово' }).click(),
  ])
  expect(answer).toMatch(/^человек нажал «Готово»\napp: org\.demo\.app · 1080×2400\n/)

  android.phone.dump = uiDump('org.demo.game', [{ kind: 'View', at: [0, 0, 1080, 2400], clickable: false }])
  android.phone.png = await sharp(Buffer.from(GAME)).png().toBuffer()
  // A busy machine may not read the picture in time.
  await expect.poll(() => say('snapshot')).toBe('app: org.demo.game · 1080×2400 · текст по OCR\ne1 ocr "Новая игра"')
  expect(await say('tap', { text: 'новая игра' })).toMatch(/^нажал e1 «Новая игра»\n/)
  const [picture, places] = await use('phone_screenshot')
  expect(await sharp(Buffer.from(picture!.data, 'base64')).metadata()).toMatchObject({ format: 'jpeg', width: 360 })
  expect(places!.text).toBe('экран 1080×2400; x,y на картинке × 3 = координаты для phone_tap')

  android.phone.dump = chatWith('')
  const word = `x;reboot $(reboot) \`reboot\` 'a' "b" \\\nreboot | reboot && reboot`
  await say('app', { action: 'open', name: word })
  await say('app', { action: 'close', name: word })
  await say('app', { action: 'url', url: `tg://${word}` })
  // Apps are opened by the scrcpy server, without the shell.
  expect(android.phone.commands.flat().filter((each) => each.includes('reboot'))).toEqual([`tg://${word}`])
})
