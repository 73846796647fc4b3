import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import { startAccountService } from '#main/online/account/testing'
import { startSpeechServices } from '#main/voice/testing'
import { reloadAtWork, until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { startKeyring } from './support/keyring.ts'
import { createMicrophone, holdTalkKey, installWhisper, loudness, talks } from './support/microphone.ts'
import { startSoundServer } from './support/sound-server.ts'
import { SETTLED, savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney()

const TEXT = 'Проверь сборку проекта.'

const BROWSER = {
  id: 'b',
  agent: 'browser',
  title: 'Браузер',
  browser: { scope: 'workspace', tabs: [{ url: 'data:text/html,<title>Пусто</title>', title: '' }], activeIndex: 0 },
}

async function start(phrase: string, settings: object = {}, more: Record<string, string> = {}) {
  const whisper = installWhisper(journey.place, TEXT)
  const { env, speech } = createMicrophone(journey.place.home, phrase)
  journey.place.write('app/settings.json', { ...SETTLED, ...settings })
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, [BROWSER, shellPane('t1')])))
  const { page } = await journey.start({ env: { ...whisper.env, ...env, ...more } })
  await screenShows(page, 't1', /[$#]$/)
  return { page, whisper, speech }
}

/**
 * How much of the speech was heard, in its order; 1 for all of it. On a busy machine the browser's microphone stands
 * still now and then, and the speech has short gaps.
 */
function likeness(heard: readonly number[], speech: readonly number[]): number {
  let sums = [0, ...speech.map(() => 0)]
  for (const level of heard) {
    const next = [0]
    for (const [at, spoken] of speech.entries())
      next.push(Math.max(sums[at]! + level * spoken, sums[at + 1]!, next[at]!))
    sums = next
  }
  return sums.at(-1)! / (Math.hypot(...heard) * Math.hypot(...speech))
}

/** Notes every microphone that the page opens. */
const watchMicrophone = (page: Page) =>
  page.evaluateHandle(() => {
    const tracks: MediaStreamTrack[] = []
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      const stream = await open(wanted)
      tracks.push(...stream.getTracks())
      return stream
    }
    return tracks
  })

test('a held key takes the whole word, wherever the user looks meanwhile, and the text lands once, without Enter', async () => {
  const { page, whisper, speech } = await start('Готово')
  const microphone = await watchMicrophone(page)
  const release = await holdTalkKey(page)
  const overlay = page.locator('.ptt')
  await overlay.getByText('Говорите…').waitFor()
  // In the middle of the word, unless the click takes too long.
  await Promise.all([talks(page), page.locator('iframe[title="Веб-страница"]:visible').click()])
  // By now the word may stand there.
  await page.locator('.ptt[data-phase="listening"]').waitFor()
  await release()
  await screenShows(page, 't1', TEXT)
  await overlay.waitFor({ state: 'detached' })

  expect(await microphone.evaluate((tracks) => tracks.map(({ readyState }) => readyState))).toEqual(['ended'])
  const [recording, ...others] = whisper.heard()
  expect(others).toEqual([])
  const heard = loudness(recording!)
  expect(heard).toMatchObject({ rate: 16_000, channels: 1 })
  // The processing of the browser changes the loudness a little; a missing syllable costs far more.
  expect(likeness(heard.levels, speech.levels)).toBeGreaterThan(0.85)
  expect(readdirSync(join(journey.place.data, 'app/whisper/sessions'))).toEqual([])

  await page.locator('.xterm-screen').click()
  await page.keyboard.press('Enter')
  const screen = await screenShows(page, 't1', /command not found|не найдена/)
  expect(screen.match(new RegExp(TEXT, 'g'))).toHaveLength(1)

  // What is missing is told with the way to get it.
  await page.evaluate(() => yelto.settingsSave({ voiceWhisperModel: 'small' }))
  const problem = page.locator('.ptt[role=alert]')
  await (await holdTalkKey(page))()
  await problem.getByText(/Положите файл ggml-small\.bin в папку/).waitFor()
  await page.evaluate(() => yelto.settingsSave({ voiceRecognition: 'cloud' }))
  // The page speaks by its own settings, which the line above has passed by.
  await reloadAtWork(page)
  await page.getByRole('button', { name: 'Голосовой ввод', exact: true }).click()
  await problem.getByText(/в этой сборке нет адреса службы/).waitFor()
})

test('a sentence stands in the composer until the user sends it, and teaches the corrected name', async () => {
  const { page, whisper, speech } = await start('Проверь сборку проекта')
  const microphone = await watchMicrophone(page)
  await page.getByText('Chat', { exact: true }).click()
  await page.getByRole('main').getByRole('button', { name: 'Новый тред в «w1»' }).click()
  const input = page.getByRole('textbox', { name: 'Сообщение' })
  await page.getByRole('button', { name: 'Голосовой ввод', exact: true }).click()
  await expect.poll(() => input.inputValue()).toBe(TEXT)
  await expect
    .poll(() => microphone.evaluate((tracks) => tracks.map(({ readyState }) => readyState)))
    .toEqual(['ended'])
  expect(likeness(loudness(whisper.heard()[0]!).levels, speech.levels)).toBeGreaterThan(0.85)

  await input.fill('Проверь сборку YeltoCode.')
  await page.getByRole('button', { name: 'Для всех проектов' }).click()
  const settings = () => JSON.parse(readFileSync(join(journey.place.data, 'app/settings.json'), 'utf8'))
  await until('the saved name', () =>
    settings().voiceVocabulary?.some(({ aliases }: { aliases: string[] }) => aliases.includes('проекта')),
  )
})

test('a stream breaks in mid-sentence, and the next recogniser hears all of it', async () => {
  const peers = await Promise.all([startSpeechServices(), startAccountService(), startKeyring()])
  onTestFinished(() => void peers.map((peer) => peer.close()))
  const [services, account, keyring] = peers
  Object.assign(services, { text: TEXT, breaksAfter: 20_000 })
  const { page, speech } = await start(
    'Проверь сборку проекта',
    { voiceRecognition: 'cloud' },
    { ...keyring.env, YELTO_API_BASE: `${account.url}/api`, YELTO_VOICE_TICKETS_URL: `${services.url}/tickets` },
  )
  await page.evaluate(() => yelto.accountLogin('user@example.com', 'good password'))
  const release = await holdTalkKey(page)
  await until('the second recogniser', () => services.uploads.length > 0)
  await release()
  await screenShows(page, 't1', TEXT)
  expect(services.heard[0]).toMatch(/^deepgram/)
  // A long gap ends an utterance, and the next one follows.
  const heard = services.uploads.flatMap((upload) => loudness(upload).levels)
  expect(likeness(heard, speech.levels)).toBeGreaterThan(0.85)
})

test('without a microphone the user hears of that', async () => {
  const { env } = installWhisper(journey.place, TEXT)
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, [shellPane('t1')])))
  const { page } = await journey.start({ env })
  await page.getByRole('button', { name: 'Голосовой ввод', exact: true }).click()
  await page.getByText('Микрофон не найден. Подключите его и попробуйте ещё раз.').waitFor()
})

test('the microphone is free as soon as the dictation ends or its window closes', async () => {
  const sound = await startSoundServer(journey.place.home)
  onTestFinished(sound.close)
  const { env } = installWhisper(journey.place, TEXT)
  journey.place.write('app/settings.json', SETTLED)
  journey.place.write('app/state.json', savedState(workspace('w1', journey.place.home, [shellPane('t1')])))
  const { page, pageWith } = await journey.start({ env: { ...env, ...sound.env } })
  async function dictate(window: Page) {
    await window.getByRole('button', { name: 'Голосовой ввод', exact: true }).click()
    await window.getByText('Говорите…').waitFor()
    expect(await sound.listeners()).toBe(1)
  }
  await dictate(page)
  await page.getByRole('button', { name: 'Отменить голосовой ввод' }).click()
  await expect.poll(sound.listeners).toBe(0)

  await page.evaluate(() => yelto.popoutWorkspace('w1'))
  const popout = await pageWith('popout')
  await dictate(popout)
  await popout.close()
  await expect.poll(sound.listeners).toBe(0)
})

test('a spoken command is answered aloud, and speaking interrupts the answer', async () => {
  const services = await startSpeechServices()
  onTestFinished(services.close)
  services.speechSeconds = 60
  const { page } = await start('Готово', { yeltVoiceKey: 'own-key' }, { YELTO_GEMINI_API: services.url })
  const playing = await page.evaluateHandle(() => {
    const played: HTMLMediaElement[] = []
    const { play } = HTMLMediaElement.prototype
    HTMLMediaElement.prototype.play = function () {
      played.push(this)
      return play.call(this)
    }
    return played
  })
  const states = () => playing.evaluate((played) => played.map(({ paused }) => (paused ? 'silent' : 'speaks')))
  await page.evaluate(() => yelto.yeltSubmit({ text: 'переименуй терминал 1 в Проверка', source: 'voice' }))
  await expect.poll(states).toEqual(['speaks'])
  const release = await holdTalkKey(page)
  await expect.poll(states).toEqual(['silent'])
  await release()
})
