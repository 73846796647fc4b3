import { expect, test } from 'vitest'
import { until } from './support/application.ts'
import { createJourney } from './support/journey.ts'
import { SETTLED, savedState, shellPane, workspace } from './support/terminal.ts'

const journey = createJourney()

async function startWith(panes: object[], env?: Record<string, string>) {
  journey.place.write('app/settings.json', { ...SETTLED, scaleOnShrink: false })
  journey.place.write('app/state.json', savedState(workspace('w', journey.place.home, panes)))
  await journey.start({ env })
  return journey.application.page
}

test('a press beside the workspace menu only closes it', async () => {
  const page = await startWith(['a', 'b', 'c'].map(shellPane))
  const opener = page.getByRole('button', { name: 'Действия воркспейса' })
  const close = page.locator('[data-pane-id="a"] .pane-head').getByRole('button', { name: /Закрыть/ })
  const menu = page.getByRole('menu')
  await opener.click()
  const [button, cross] = await Promise.all([opener, close].map((each) => each.boundingBox()))
  // The menu slides to its place.
  await expect.poll(async () => (await menu.boundingBox())!.y - button!.y - button!.height).toBeCloseTo(6, 0)

  const pressCross = () => page.mouse.click(cross!.x + cross!.width / 2, cross!.y + cross!.height / 2)
  await pressCross()
  await menu.waitFor({ state: 'detached' })
  expect(await page.locator('.pane-frame').count()).toBe(3)
  await pressCross()
  await page.locator('.pane-frame[data-pane-id="a"]').waitFor({ state: 'detached' })
})

test('an ask box opened again while it folds is whole and has the keyboard', async () => {
  const page = await startWith([], { PATH: journey.agents.env.PATH! })
  await page.getByRole('button', { name: 'Codex: запустить с запросом' }).press('Enter')
  const box = page.getByRole('dialog', { name: 'Запрос для Codex' })
  await box.waitFor()
  // The closing animations are paused, so that the second Enter is sure to meet the folding box. DevTools' playback
  // rate of 0 won't do: an animation that starts under it may get a start time hours ahead.
  await page.evaluate(() => {
    const { animate } = Element.prototype
    Element.prototype.animate = function (...args) {
      const animation = animate.apply(this, args)
      if (animation.effect?.getTiming().fill === 'forwards') animation.pause()
      return animation
    }
  })
  await page.keyboard.press('Escape')
  await page.locator('.launch-ask[inert]').waitFor({ state: 'attached' })
  await page.keyboard.press('Enter')

  await page.keyboard.type('задача')
  expect(await box.getByRole('textbox').inputValue()).toBe('задача')
  await until('nothing clips or hides the box', () =>
    box.evaluate((element) => {
      const { opacity } = getComputedStyle(element.firstElementChild!)
      return getComputedStyle(element).clipPath === 'none' && opacity === '1'
    }),
  )
})

test('in the smallest window each step of the onboarding shows its main button, and commands can be copied', async () => {
  // The window would otherwise show a scaled copy of its larger self.
  journey.place.write('app/settings.json', { scaleOnShrink: false })
  // No agent program is found: the last step is at its longest.
  await journey.start({ env: { PATH: '/usr/bin:/bin' } })
  const { page } = journey.application
  await page.setViewportSize({ width: 900, height: 600 })
  const command = page.locator('code', { hasText: '@openai/codex' })

  async function inView(name: string) {
    const button = page.getByRole('button', { name })
    const [box, area] = await Promise.all([button.boundingBox(), page.locator('.onboarding > main').boundingBox()])
    expect(box!.y + box!.height, name).toBeLessThanOrEqual(area!.y + area!.height)
    return button
  }
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await (await inView('Начать знакомство')).click()
  await (await inView('Создать первый проект')).click()
  await command.waitFor()
  await inView('Выбрать папку и начать')

  await command.dblclick({ position: { x: 8, y: 8 } })
  expect(await page.evaluate(() => getSelection()?.toString().trim())).toBe('npm')
  await page.getByRole('button', { name: 'Скопировать: npm i -g @openai/codex' }).click()
  await page.getByRole('button', { name: /^Скопировано/ }).waitFor()
  // The application gives a slow clipboard up after a while.
  await expect.poll(() => page.evaluate(() => yelto.clipboardRead())).toBe('npm i -g @openai/codex')
})
