// A program that the application doesn't know is added as one would add it: a row in the table of agent programs, and a
// folder for its sessions, which the registry names.
import { appendFileSync, copyFileSync, cpSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { spokenTexts } from '#main/programs/conversations/testing'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { copySources } from './support/changed-application.ts'
import { screenShows } from './support/terminal.ts'

const FIXTURE = fileURLToPath(new URL('new-program', import.meta.url))
const FOLDER = 'src/main/programs/sessions'

const user = createAgentUser()
let sources: ReturnType<typeof copySources>
let program: string

beforeAll(async () => {
  sources = copySources()
  const row = `  parrot: { ...plain('Parrot', 'P', 'npm i -g parrot'), inMenus: true, bridge: 'native' },\n`
  sources.insert('src/shared/programs/harness/caps.ts', '  /** Whatever else runs in a pane of kind "custom". */', row)
  mkdirSync(sources.path(`${FOLDER}/parrot`))
  copyFileSync(join(FIXTURE, 'store.ts'), sources.path(`${FOLDER}/parrot/store.ts`))
  sources.insert(
    `${FOLDER}/registry.ts`,
    'import type { AdapterContext',
    `import { parrotStore } from './parrot/store.ts'\n`,
  )
  sources.insert(`${FOLDER}/registry.ts`, '  generic: genericStore,', '  parrot: parrotStore,\n')
  program = await sources.build()
})
afterAll(() => sources.remove())

test('nothing else has to know of a new agent program', async () => {
  expect(await sources.faults()).toBe('')
})

test('a new agent program is in every menu, is started, gets a text, hands its conversation on and takes it back', async () => {
  cpSync(join(FIXTURE, 'parrot.mjs'), user.path('bin/parrot'), { recursive: true })
  appendFileSync(user.path('.bash_profile'), 'PATH="$HOME/bin:$PATH"\n')
  const page = await user.start({}, { program })

  await page.getByRole('button', { name: 'Parrot', exact: true }).waitFor()
  await page.getByRole('button', { name: /^Найти или запустить/ }).click()
  await page.getByRole('dialog').waitFor()
  await page.keyboard.insertText('parrot')
  await page.getByRole('option', { name: /Запустить Parrot здесь/ }).click()
  const { id } = await until('the saved pane', () => user.savedPane())
  await screenShows(page, id, '>')

  await page.getByRole('button', { name: 'Новая панель', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Parrot parrot в папке проекта' }).waitFor()
  await page.keyboard.press('Escape')

  const { value } = await user.call('POST', '/panes/submit', { paneId: id, text: 'Здравствуй' })
  expect(value).toMatchObject({ ok: true })
  await screenShows(page, id, 'Попугай: Здравствуй')

  async function moveTo(menuEntry: RegExp, name: string) {
    await page.getByRole('button', { name: 'Действия панели' }).click()
    await page.getByRole('menuitem', { name: menuEntry }).click()
    await page.getByRole('button', { name, exact: true }).click()
    await page.getByText(new RegExp(` → ${name}$`)).waitFor()
    await page.getByRole('button', { name: 'Перенести и перезапустить' }).click()
  }
  await moveTo(/^Агент и права/, 'Claude')
  await screenShows(page, id, '❯')
  const transcript = await until('the transcript', async () => {
    const link = await page.evaluate((id) => yelto.sessionLinks(id), user.savedPane().conversationId)
    return link?.links.find(({ provider }) => provider === 'claude')?.path
  })
  expect(spokenTexts(transcript).slice(-2)).toEqual(['Здравствуй', 'Попугай: Здравствуй'])

  await moveTo(/^Модель и усилия/, 'Parrot')
  await screenShows(page, id, /parrot --resume[\s\S]*Попугай: Здравствуй/)
})
