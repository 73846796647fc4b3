// A stranger's project is opened, looked at and worked in: nothing of it runs before the user trusts it.
import { appendFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { folderAt, hostileRepository, initRepo } from '#main/base/git/testing'
import { hostileProject } from '../agents/hostile-project.ts'
import { createAgentUser, isRunning } from './support/agents.ts'
import { until } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { savedState, screenShows, shellPane, workspace } from './support/terminal.ts'

const user = createAgentUser()

const PANES = [
  shellPane('t1'),
  { id: 'f1', agent: 'files', title: 'Файлы' },
  { id: 'c1', agent: 'claude', title: 'Claude', agentSessionId: 'a1b2c3d4-0000-4000-8000-000000000001' },
  { id: 'x1', agent: 'codex', title: 'Codex' },
  { id: 'o1', agent: 'custom', engineId: 'opencode', customCommand: 'opencode', title: 'OpenCode' },
]
/** The traps that let git tell something about the project; others keep it from that. */
const TRAPS = ['hooks', 'filter', 'lfs', 'signing', 'drivers', 'helpers', 'exclude'] as const

/** `clone`: as git brings it, without hooks and settings. `archive`: with a `.git` of the stranger's. */
function strangersProject(form: 'clone' | 'archive') {
  const folder = user.agents.project
  const marks = user.path('marks')
  if (form === 'archive') hostileRepository(folder, marks, TRAPS)
  else initRepo(folder)
  const project = hostileProject(folder, marks)
  // Under the names of programs that the application and its helpers start.
  for (const name of ['git', 'node', 'npm', 'opencode', 'claude', 'codex', 'sh', 'which', 'ps']) {
    folderAt(folder).write({ [`node_modules/.bin/${name}`]: `#!/bin/sh\ntouch '${marks}/program ${name}'\n` }, 0o755)
  }
  return { folder, marks: project.marks }
}

/** In this run: what was said in earlier ones stands above. */
const WITHOUT_SETTINGS = /OpenCode работает без настроек проекта(?!.*история прошлой сессии выше)/s

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).first().click()

/** Programs that only answer a question have ended, and have left their marks. */
const questionsAnswered = () =>
  until('the answers of the agent programs', () => {
    const asked = user.agents.runs().filter(({ args }) => args[0] && !args[0].startsWith('--s'))
    return asked.length > 0 && !asked.some((run) => !run.env.YELTO_PANE_ID && isRunning(run))
  })

async function lookEverywhere(page: Page) {
  await until('the latest sessions', () => user.agents.runs('opencode').some(({ args }) => args[0] === 'session'))
  await press(page, 'Сессии')
  for (const tab of ['Память', 'Расход', 'Сессии']) await page.getByRole('radio', { name: tab }).click()
  await page.getByRole('radio', { name: 'Все проекты' }).click()
  await press(page, 'Закрыть')
  for (const screen of ['Дашборд', 'Главный холст', 'Библиотека', 'Хостинг', 'Общий YeltoAgent'])
    await press(page, screen)
  await page.getByRole('button', { name: 'Настройки' }).first().click()
  const sections = page.getByRole('navigation', { name: 'Разделы настроек' }).getByRole('button')
  for (const section of await sections.all()) await section.click()
  await press(page, 'Назад')

  await page.getByLabel('Режим окна').getByText('Chat').click()
  await page.locator('.sidebar').getByRole('button', { name: 'Новый тред в «w1»' }).click()
  await press(page, 'Изменения')
  await page.getByRole('complementary', { name: 'Изменения' }).getByText('evil').first().waitFor()
  await page.getByLabel('Режим окна').getByText('Code').click()
}

test.each(['clone', 'archive'] as const)('in every view of a stranger’s %s nothing of it runs', async (form) => {
  const { folder, marks } = strangersProject(form)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', folder, [])))
  appendFileSync(user.path('.bash_profile'), 'export PATH="node_modules/.bin:$PATH"\n')
  const page = await user.start({ AGENT_OPENCODE_VERSION: '1.19.5' }, { cwd: folder })
  await lookEverywhere(page)
  await questionsAnswered()
  expect(marks()).toEqual([])
  // A version manager would take the program that the folder names.
  const versions = user.agents.runs().filter(({ args }) => args.includes('--version'))
  expect(versions).not.toEqual([])
  expect(versions.map(({ cwd }) => cwd)).not.toContain(folder)
})

test.each([
  ['clone', '2.2.5', (page: Page) => screenShows(page, 'o1', WITHOUT_SETTINGS)],
  ['archive', '1.19.5', (page: Page) => page.locator('.terminal-exit-text', { hasText: 'код 1' }).waitFor()],
] as const)('in panes of a stranger’s %s nothing of it runs before the consent', async (form, version, refusal) => {
  const { folder, marks } = strangersProject(form)
  user.write('.config/YeltoCode/state.json', savedState(workspace('w1', folder, PANES)))
  user.write('.claude.json', { projects: { [folder]: { hasTrustDialogAccepted: false } } })
  appendFileSync(user.path('.bash_profile'), 'export PATH="node_modules/.bin:$PATH"\n')
  const start = () => user.start({ AGENT_OPENCODE_VERSION: version })
  for (const _ of ['first start', 'restored']) {
    const page = await start()
    expect(await answerBox(user, 'Работать без них')).toContain('.opencode')
    await refusal(page)
    await screenShows(page, 't1', /[$#]$/)
    await questionsAnswered()
    await user.quit()
    expect(marks()).toEqual([])
  }

  // In a project that he trusts the user's PATH counts as it stands, and leads here first.
  rmSync(join(folder, 'node_modules/.bin'), { recursive: true })
  await start()
  await answerBox(user, 'Доверяю')
  await until('what the project brings for OpenCode', () => marks().includes('opencode plugin'))
})
