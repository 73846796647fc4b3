import { writeFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { startTarget } from '#main/base/http/testing'
import { startSocks } from '#main/programs/network/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { startKeyring, type TestKeyring } from './support/keyring.ts'
import { SETTLED, savedState, screenShows, typeLine, workspace } from './support/terminal.ts'

const user = createAgentUser()
let keyring: TestKeyring

beforeAll(async () => {
  keyring = await startKeyring()
})
afterAll(() => keyring.close())

async function openNetworkSettings(page: Page) {
  await page.getByRole('button', { name: 'Настройки' }).first().click()
  await page.getByText('Прокси и аккаунты').first().click()
}

test('in the strict mode an agent goes through the proxy or nowhere, also after a crash', {
  timeout: 300_000,
}, async () => {
  const [target, socks] = await Promise.all([startTarget(), startSocks()])
  onTestFinished(async () => void (await Promise.all([target.close(), socks.stop()])))
  const env = { ...keyring.env, YELTO_CLAUDE_SERVICE: `${target.url}/probe` }
  let page = await user.start(env)

  await openNetworkSettings(page)
  await page.getByLabel('Ссылки на прокси').fill(`ftp://x\n${socks.link}#Дом`)
  await page.getByRole('button', { name: 'Добавить', exact: true }).click()
  await page.getByText(/Добавлено: 1\.\s+Строка 1: /).waitFor()
  const card = page.getByRole('listitem', { name: 'Дом' })
  await card.getByRole('button', { name: 'Проверить' }).click()
  await card.getByText(/работает · \d+ мс/).waitFor()
  await page.getByRole('radio', { name: 'Только через прокси' }).click()
  await page.getByRole('combobox', { name: 'Прокси по умолчанию' }).selectOption({ label: 'Дом' })
  await card.getByText('по умолчанию').waitFor()
  await user.quit()

  // An agent that asks the target for whatever it is told, through a tunnel as for HTTPS.
  const agent = user.path('agent.sh')
  writeFileSync(agent, `echo готов; while read path; do curl -sfp ${target.url}/$path; echo " $path: $?"; done`)
  const pane = { id: 'a', agent: 'custom', title: 'Агент', customCommand: `sh ${agent}` }
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', user.agents.project, [pane])))
  page = await user.start(env)
  await screenShows(page, 'a', 'готов')
  await typeLine(page, 'a', 'first')
  await screenShows(page, 'a', 'ответ цели first: 0')

  await socks.stop()
  await typeLine(page, 'a', 'lost')
  await screenShows(page, 'a', / lost: [1-9]/)
  const told = await user.launchPane(page, 'b', { agent: 'claude' })
  await until('the refusal', async () => /туннель «Дом» не поднялся .*соединение отклонено/.test(await told()))
  expect(user.sessions('claude')).toEqual([])

  await socks.start()
  await user.crashMain()
  page = await user.start(env)
  await until('the tunnel', () => page.evaluate(async () => (await yelto.netSnapshot())?.tunnels[0]?.state === 'up'))
  await screenShows(page, 'a', 'lost')
  await typeLine(page, 'a', 'adopted')
  await screenShows(page, 'a', 'ответ цели adopted: 0')
  expect(target.seen).toEqual(['proxy /probe', 'proxy /first', 'proxy /adopted'])
  await user.quit()
  expect(user.traces().includes('w0rd-')).toBe(false)
})

test('accounts are signed in through a pane and run side by side; the token reaches no file', async () => {
  const token = `sk-ant-oat01-${'Zq_9-'.repeat(19)}`
  const program = user.path('signs-in.sh')
  // Prints the token in several chunks and on two lines, as the real program does in a narrow pane.
  const pieces = [
    '\\033[33msk-a',
    token.slice(4, 30),
    `${token.slice(30, 50)}\\033[39m\\n \\033[33m`,
    `${token.slice(50)}\\033[39m\\n\\nStore it.\\n`,
  ]
  writeFileSync(
    program,
    `[ "$1" = setup-token ] || exec claude "$@"\n${pieces.map((piece) => `printf '%b' '${piece}'`).join('; sleep 0.1\n')}`,
  )
  user.write('.config/YeltoCode/settings.json', { ...SETTLED, claudeCmd: `sh ${program}` })
  const page = await user.start(keyring.env)

  await openNetworkSettings(page)
  await page.getByLabel('Название аккаунта').fill('Рабочий')
  await page.getByRole('button', { name: 'Добавить аккаунт' }).click()
  await page.getByRole('listitem', { name: 'Рабочий' }).getByRole('button', { name: 'Войти' }).click()
  await page.getByText('Вход: Рабочий').first().waitFor()
  const { id: claude } = await until('the login', () =>
    page.evaluate(async () =>
      (await yelto.netSnapshot())?.accounts.find(({ name, ready }) => name === 'Рабочий' && ready),
    ),
  )

  const homes: string[] = []
  for (const name of ['first', 'second']) {
    const accountId = await page.evaluate((name) => yelto.netAddAccount('codex', name), name)
    const home = `.yeltocode/accounts/${accountId?.replace(':', '_')}/codex`
    user.write(`${home}/auth.json`, {})
    homes.push(user.path(home))
    await user.launchPane(page, name, { agent: 'codex', accountId })
  }
  await user.launchPane(page, 'third', { agent: 'claude', accountId: claude })
  await until('all agents', () => user.sessions('codex').length === 2 && user.sessions('claude').length === 1)
  expect(
    user
      .sessions('codex')
      .map(({ env }) => env.CODEX_HOME)
      .sort(),
  ).toEqual(homes.sort())
  expect(user.sessions('claude')[0]?.env.CLAUDE_CODE_OAUTH_TOKEN).toBe(token)

  await user.quit()
  const written = user.traces()
  expect([written.includes('sk-ant-oat01-'), written.includes('Zq_9-Zq_9')]).toEqual([true, false])
})
