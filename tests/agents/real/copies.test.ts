import { existsSync } from 'node:fs'
import { expect, test } from 'vitest'
import { folderAt } from '#main/base/git/testing'
import { until } from '../../journeys/support/application.ts'
import { screenShows } from '../../journeys/support/terminal.ts'
import { allowTool, createRealUser, givePrompt } from './application.ts'

const { user, prepare } = createRealUser()

test('Claude Code and Codex change one project in their copies and release in turn, with no question of trust', async () => {
  const { model, main, start } = await prepare()
  const page = await start()
  const panes: Record<string, string> = {}
  for (const agent of ['claude', 'codex']) {
    panes[agent] = (await user.call('POST', '/panes', { agent, workspaceId: 'w1' })).value.paneId
  }
  await until('both copies', async () => (await page.locator('.ph-copy').count()) === 2)

  const script = `node "${user.path('.yeltocode/yelto-release.mjs')}"`
  for (const [agent, paneId] of Object.entries(panes)) {
    const text = `спроси echo ${agent} > ${agent}.txt && ${script} start ${agent} && ${script} done`
    await givePrompt(user, paneId, text)
    await allowTool(page, paneId)
    const told = (body: string) =>
      body.includes(`echo ${agent}`) && body.includes('ВЫПУЩЕНО. Очередь выпуска освобождена.')
    const heard = await until(`the release of ${agent}`, () => model.bodies.find(told), 60_000)
    expect(heard).toContain(
      `ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${main.root}-worktrees/p-`,
    )
  }
  expect([main.committed(), main.git('status', '--porcelain')]).toEqual([['a.txt', 'claude.txt', 'codex.txt'], ''])
  // When the second agent began, its copy may have taken up the first one's work already.
  expect(main.git('log', '--format=%s')).toMatch(/(?:^|^Выпущенное другими окнами — в копию\n)codex\nclaude\nначало$/)
})

test('a conversation that Claude Code began in the main folder goes on in a copy, and hears how to release', async () => {
  const { model, main, start } = await prepare()
  main.git('checkout', '--detach')
  let page = await start()
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const say = async (word: string) => {
    await until('the pane', () => page.evaluate((id) => yelto.ptyHas(id), paneId))
    await givePrompt(user, paneId, `ответь ${word}`)
    await until(word, async () => (await page.evaluate((id) => yelto.lastResponse(id), paneId)) === word, 60_000)
  }
  await say('раз')
  await user.quit()

  main.git('checkout', 'main')
  page = await start()
  await say('два')
  expect(model.requests.at(-1)?.prompts).toEqual(['ответь раз', 'ответь два'])
  expect(model.bodies.at(-1)).toContain('ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode).')
  expect(model.bodies.at(-1)).toContain(`Primary working directory: ${main.root}-worktrees/p-`)

  // The user's own command has none of our options.
  const hearsAnew = async (word: string) => {
    await until('its instructions', () => existsSync(user.path(`.yeltocode/pane-prompts/${paneId}.anew.txt`)), 60_000)
    await say(word)
    expect(model.requests.at(-1)?.prompts).toEqual([`ответь ${word}`])
    expect(model.bodies.at(-1)).toContain('ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode).')
  }
  await user.call('POST', '/panes/send', { paneId, text: '/exit' })
  await screenShows(page, paneId, /\$$/)
  // An Enter that comes before his keys reach the shell would be for the program that has just ended.
  await page.locator(`[data-pane-id="${paneId}"] .xterm-helper-textarea`).focus()
  await page.keyboard.insertText('claude')
  await screenShows(page, paneId, /\$ claude$/)
  await page.keyboard.press('Enter')
  await hearsAnew('три')
  await user.call('POST', '/panes/send', { paneId, text: '/clear' })
  await hearsAnew('четыре')
})

test('a turn taken back in Claude Code takes back nothing that the user had committed before it', async () => {
  const { main, start } = await prepare()
  const page = await start()
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const placeOf = async () => (await page.evaluate(() => yelto.parallelList()))[0]?.copyPath
  const copy = folderAt(await until('the copy', placeOf))
  const statusOf = async () => (await page.evaluate(() => yelto.agentStatuses()))[0]?.status
  const rests = () => until('the end of the turn', async () => (await statusOf()) === 'idle')
  // From now on the program keeps each state of the file.
  await givePrompt(user, paneId, `запиши ${copy.path('cart.ts')}`)
  await allowTool(page, paneId)
  await until('the file', () => copy.has('cart.ts'))
  await rests()
  const script = `node "${user.path('.yeltocode/yelto-release.mjs')}"`
  await givePrompt(user, paneId, `спроси ${script} start корзина && ${script} done`)
  await allowTool(page, paneId)
  await until('the release', () => main.has('cart.ts'), 60_000)
  await rests()

  main.commit({ 'cart.ts': 'правка пользователя\n' })
  await givePrompt(user, paneId, 'ответь раз')
  await until('the edit', () => copy.read('cart.ts') === 'правка пользователя\n')
  await rests()
  for (const [keys, shown] of [
    ['\x1b\x1b', /Rewind/],
    ['\x1b[A', /❯ ответь раз/],
    ['\r', /Restore code and conversation/],
  ] as const) {
    await page.evaluate(([id, data]) => yelto.ptyInput(id, data), [paneId, keys] as const)
    await screenShows(page, paneId, shown)
  }
  await page.evaluate((id) => yelto.ptyInput(id, '\r'), paneId)
  await until('the former file', () => copy.read('cart.ts') === 'новое\n')
  // The prompt is in the input line again.
  await page.evaluate((id) => yelto.ptyInput(id, '\x15'), paneId)
  await givePrompt(user, paneId, 'ответь два')
  await until('the edit', () => copy.read('cart.ts') === 'правка пользователя\n')
})
