// One conversation of a pane in Claude Code and in two accounts of Codex, each of which has a home of its own.
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { until } from '../../journeys/support/application.ts'
import { createRealUser } from './application.ts'

const { user, prepare } = createRealUser()
/** On a busy machine a program takes this long to start with a conversation. */
const START_MS = 90_000

/** Signs the user in to a second account of Codex. */
async function addAccount(page: Page, name: string) {
  const id = await page.evaluate((name) => yelto.netAddAccount('codex', name), name)
  const home = user.path(join('.yeltocode/accounts', `${id}`.replace(':', '_'), 'codex'))
  writeFileSync(join(home, 'auth.json'), JSON.stringify({ OPENAI_API_KEY: 'local' }))
}

/** `work`: what the model does before it answers. */
async function openPane(page: Page, model: { requests: { prompts: string[] }[]; bodies: string[] }, work = '') {
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const button = (name: RegExp) => page.getByRole('button', { name })
  async function choose(option: RegExp, restart: RegExp) {
    await page.locator(`[data-pane-id="${paneId}"]`).getByRole('button', { name: 'Действия панели' }).click()
    await page.getByRole('menuitem', { name: /^Модель и усилия/ }).click()
    await button(option).click()
    await button(restart).click()
    await page.locator('.agent-popover').waitFor({ state: 'detached' })
  }
  const due: string[] = []
  return {
    goTo: (program: RegExp) => choose(program, /^Перенести и перезапустить$/),
    restartWith: (option: RegExp) => choose(option, /^↻ Перезапустить/),
    /** One more turn, whose program tells the model all that was said before. */
    async goOn() {
      const n = due.length / 2 + 1
      const body = { paneId, text: `prompt-${n}; ${work}ответь answer-${n}`, waitReady: true }
      // While the pane restarts, it takes nothing.
      await until(`prompt ${n} taken`, async () => (await user.call('POST', '/panes/submit', body)).value.ok, START_MS)
      due.push(`prompt-${n}`)
      const isAsked = () => model.requests.findIndex(({ prompts }) => prompts.at(-1)?.includes(body.text)) + 1
      const told = model.bodies[(await until(`prompt ${n} told`, isAsked, START_MS)) - 1]
      expect([...new Set(told?.match(/(?<!ответь )(?:prompt|answer)-\d/g))]).toEqual(due)
      due.push(`answer-${n}`)
      await until(`answer ${n}`, () =>
        page.evaluate((id) => yelto.lastResponse(id), paneId).then((text) => text === due.at(-1)),
      )
    },
  }
}

test('a conversation goes along to another program, to another account and back', async () => {
  const { model, start } = await prepare()
  const page = await start()
  await addAccount(page, 'Рабочий')
  const { goTo, restartWith, goOn } = await openPane(page, model)
  for (const move of [
    undefined,
    () => goTo(/^Codex$/),
    () => restartWith(/^Рабочий$/),
    () => restartWith(/^Основной/),
    () => restartWith(/^Рабочий$/),
    () => goTo(/^Claude$/),
    () => goTo(/^Codex$/),
  ]) {
    await move?.()
    await goOn()
  }
}, 400_000)

test('a conversation goes on in Codex once the user has replaced its model provider', async () => {
  const { model, start } = await prepare()
  const { goTo, restartWith, goOn } = await openPane(await start(), model)
  await goOn()
  await goTo(/^Codex$/)
  await goOn()
  const config = user.path('.codex/config.toml')
  writeFileSync(config, readFileSync(config, 'utf8').replace(/\blocal\b/g, 'other'))
  await restartWith(/^авто-правки$/)
  await goOn()
}, 400_000)

test('a conversation leaves Claude Code to which an alias gives a folder that we do not know, and comes back', async () => {
  const { model, start } = await prepare()
  appendFileSync(user.path('.bash_profile'), "alias claude='CLAUDE_CONFIG_DIR=~/.claude-work claude'\n")
  user.write('.claude-work/.claude.json', JSON.parse(readFileSync(user.path('.claude.json'), 'utf8')))
  const { goTo, goOn } = await openPane(await start(), model, 'думай 4; ')
  await goOn()
  for (const program of [/^Codex$/, /^Claude$/, /^Codex$/]) {
    await goTo(program)
    await goOn()
  }
}, 400_000)
