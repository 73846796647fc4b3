import { appendFileSync, existsSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { createAgentUser } from './support/agents.ts'
import { reloadAtWork, until } from './support/application.ts'
import { film, picture, RED_PDF, tone } from './support/media-files.ts'
import { savedState, screenShows, typeLine, workspace } from './support/terminal.ts'

const user = createAgentUser()

function write(name: string, content: string | Buffer): string {
  const path = join(user.agents.project, name)
  writeFileSync(path, content)
  return path
}

const playback = (page: Page) =>
  page
    .locator('.media-player > video')
    .evaluate((video: HTMLVideoElement & { webkitAudioDecodedByteCount: number }) => ({
      ready: video.readyState > 0 && !video.seeking,
      time: video.currentTime,
      frames: video.getVideoPlaybackQuality().totalVideoFrames,
      sound: video.webkitAudioDecodedByteCount,
    }))

async function play(page: Page) {
  await until('the file', async () => (await playback(page)).ready)
  await page.keyboard.press('Space')
  // The browser's counts lag behind its clock.
  await until('playback', async () => {
    const { time, sound } = await playback(page)
    return time > 0.2 && sound > 0
  })
}

async function dropFiles(page: Page, files: string[]) {
  const box = (await page.locator('.media-stage').boundingBox())!
  const session = await page.context().newCDPSession(page)
  const drag = { x: box.x + 50, y: box.y + 50, data: { items: [], files, dragOperationsMask: 1 } }
  for (const type of ['dragEnter', 'dragOver'] as const)
    await session.send('Input.dispatchDragEvent', { type, ...drag })
  await page.getByText('Отпустите — файлы добавятся в ленту').waitFor()
  await session.send('Input.dispatchDragEvent', { type: 'drop', ...drag })
}

async function stageIsRed(page: Page): Promise<boolean> {
  const shot = await page.screenshot({ clip: (await page.locator('.media-stage').boundingBox())! })
  const [red, green] = (await sharp(shot).stats()).channels
  return red!.mean - green!.mean > 50
}

/** A form, say: it tells something as it opens, and all of its page is a link. */
const speakingPdf = (address: string) =>
  RED_PDF.replace('/Catalog', '/Catalog /OpenAction <</S /JavaScript /JS (app.alert("Sign in"))>>').replace(
    '/Page /Parent',
    `/Page /Annots [<</Subtype /Link /Rect [0 0 600 800] /A <</S /URI /URI (${address})>>>>] /Parent`,
  )

/** Looks from outside: to a frame in which a script of the test runs, that would count as a press of the user. */
async function complainingViewer(page: Page, version: string) {
  const viewer = page.frames().find((frame) => frame.parentFrame()?.url().includes(version))
  if (!viewer) return
  const attached = page.context().newCDPSession(viewer)
  // Until its document comes, the frame has no session of its own.
  const session = await attached.catch(() => undefined)
  if (!session) return
  await session.send('DOM.enable')
  const { nodes } = await session.send('DOM.getFlattenedDocument', { depth: -1, pierce: true })
  return nodes.some(({ nodeName, attributes }) => nodeName === 'DIALOG' && attributes?.includes('open')) && viewer
}

/** Without the guards Ctrl+W in a frame closes the window. They show by keeping the browser's menu away. */
async function framesAreGuarded(page: Page): Promise<boolean> {
  const keepsMenu = () => !dispatchEvent(new Event('contextmenu', { cancelable: true }))
  const frames = await Promise.all(page.frames().map((frame) => frame.evaluate(keepsMenu).catch(() => false)))
  return frames.length > 2 && frames.every(Boolean)
}

test('what an agent names opens beside it and plays; what is dropped joins it', { timeout: 300_000 }, async () => {
  const agent = { id: 't1', agent: 'codex', title: 'Агент' }
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [agent])))
  const image = write('shot.png', await picture(4000, 3000))
  write('film.mp4', film())
  write('tone.wav', tone(20))
  const opened = user.path('opened')
  writeFileSync(user.path('xdg-open'), `#!/bin/sh\necho "$*" >> '${opened}'\n`, { mode: 0o755 })
  appendFileSync(user.path('.bash_profile'), 'export PATH="$HOME:$PATH"\n')
  const page = await user.start()
  await screenShows(page, 't1', '›')
  await typeLine(page, 't1', 'ответь Вот ./shot.png и ./film.mp4 и ./tone.wav')
  await page.locator('.media-facts', { hasText: /1 из 3.*4000×3000/ }).waitFor({ state: 'attached' })
  await page.keyboard.type('дальше')
  await screenShows(page, 't1', 'дальше')

  await page.locator('.image-stage').click()
  await page.keyboard.press('1')
  await page.locator('.media-facts', { hasText: '100%' }).waitFor({ state: 'attached' })

  await page.keyboard.press('PageDown')
  await play(page)
  await until('pictures', async () => (await playback(page)).frames > 0)
  await page.keyboard.press('End')
  await until('the end of the film', async () => (await playback(page)).time > 19.9)

  await page.keyboard.press('Alt+ArrowRight')
  await page.locator('.player-tile').waitFor()
  await play(page)

  rmSync(image)
  const evil = write('evil.pdf', '<html><script>top.document.title = "evil"</script>')
  await dropFiles(page, [write('notes.txt', ''), write('отчёт #1?.pdf', RED_PDF), evil])
  await until('the page of the PDF', () => stageIsRed(page))
  await until('the guards in the frames of the viewer', () => framesAreGuarded(page))
  // The viewer has the focus, and the application its hotkeys all the same.
  await page.locator('.media-stage iframe').click()
  await page.keyboard.press('Control+Alt+p')
  await page.getByRole('dialog', { name: 'Библиотека промптов' }).waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Следующий' }).click()
  const frame = await until('the viewer', async () => {
    const shown = await (await page.getByTitle('evil.pdf').elementHandle())?.contentFrame()
    return shown?.url().includes('evil.pdf') && shown
  })
  expect(await frame.evaluate(() => [document.contentType, 'yelto' in window])).toEqual(['application/pdf', false])
  expect(await page.title()).not.toBe('evil')

  // A program is still writing the file: what the viewer says of it leaves the keyboard where the user types.
  await page.locator('[data-pane-id="t1"] .xterm').click()
  const { mtimeMs } = statSync(write('evil.pdf', '%PDF-1.4 half'))
  const complaint = () => complainingViewer(page, `?v=${Math.round(mtimeMs)}`)
  await until('the complaint of the viewer', complaint)
  await page.keyboard.type('пишу в терминале', { delay: 50 })
  await screenShows(page, 't1', 'пишу в терминале')

  await until(
    'the saved list',
    () => user.read('.config/YeltoCode/state.json').workspaces[0].panes[1]?.media?.index === 4,
  )
  // The window's own keys work from within the viewer too.
  await page.locator('.media-stage iframe').click()
  await reloadAtWork(page)
  // So does the viewer's button. The application answers what the page objects to that, not the driver.
  page.on('dialog', () => {})
  const viewer = await until('the complaint after the reload', complaint)
  const loaded = page.waitForEvent('load')
  await viewer.locator('viewer-error-dialog .action-button').click()
  await loaded
  await page.getByRole('button', { name: 'shot.png' }).click()
  await page.getByText('Файла больше нет на диске').waitFor()

  // Its words would stand in the application's name, and the page waits for their end.
  const pdfs = [write('form.pdf', speakingPdf('https://example.com/a')), write('next.pdf', speakingPdf('notes.txt'))]
  await dropFiles(page, pdfs)
  const leadsTo = async (target: string) => {
    await until('the page of the form', () => stageIsRed(page))
    await until(`${target} outside`, async () => {
      await page.locator('.media-stage iframe').click()
      return existsSync(opened) && readFileSync(opened, 'utf8').includes(`${target}\n`)
    })
  }
  await leadsTo('https://example.com/a')
  await page.getByRole('button', { name: 'Следующий' }).click()
  await leadsTo(join(user.agents.project, 'notes.txt'))
  await page.locator('[data-pane-id="t1"] .xterm').click()
  await page.keyboard.type(' дальше')
  await screenShows(page, 't1', 'терминале дальше')
})
