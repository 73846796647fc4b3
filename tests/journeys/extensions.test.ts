// An extension with the real application: from the package to its removal, and what the agents have of it meanwhile.

import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test, vi } from 'vitest'
import { ZipFile } from 'yazl'
import { platform } from '#shared/platform'
import { createAgentUser } from './support/agents.ts'
import { until, windowGone } from './support/application.ts'
import { answerBox, choosePath } from './support/dialogs.ts'
import { installExtension, manage, NOTES } from './support/extensions.ts'

const user = createAgentUser()
const soon = <T>(check: () => T | Promise<T>) => vi.waitFor(check, 30_000)

async function packNotes(): Promise<string> {
  const zip = new ZipFile()
  for (const name of readdirSync(NOTES.folder)) zip.addFile(join(NOTES.folder, name), name)
  zip.end()
  const file = user.path('notes.yelto-plugin')
  writeFileSync(file, await buffer(zip.outputStream))
  return file
}

/** How many browsers the application runs now. One that starts a program is there twice for a moment. */
async function browsers(): Promise<number> {
  const commands = ((await platform.processTable()) ?? []).map(({ cmd }) => cmd)
  const own = commands.filter((cmd) => cmd.includes(user.agents.home) && !cmd.includes('--type='))
  return new Set(own.flatMap((cmd) => cmd.match(/--user-data-dir=\S+/) ?? [])).size
}

/** Where the program in a pane finds the tools of extensions. */
async function toolsOf(paneId: string): Promise<string> {
  const file = user.path(`.yeltocode/pane-servers/${paneId}.json`)
  const { mcpServers } = await soon(() => JSON.parse(readFileSync(file, 'utf8')))
  return mcpServers.yelto_extensions.env.YELTO_MCP_URL
}

/** Calls the tool of the example as the program in a pane does; answers what its model reads. */
async function addNote(url: string, text: string): Promise<string> {
  const params = { name: NOTES.tool, arguments: { text } }
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params })
  const response = await fetch(url, { method: 'POST', body })
  const { result, error } = await response.json()
  return result?.content[0].text ?? error
}

function writtenNotes(): string[] {
  const file = user.path(`.yeltocode/extensions/data/${NOTES.id}/state.json`)
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).values.notes : []
}

test('from a package to its removal', async () => {
  const file = await packNotes()
  const page = await user.start()
  const application = { page, pageWith: user.pageWith }
  const before = await browsers()
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const card = page.getByRole('region', { name: 'Заметки' })

  await page.getByRole('button', { name: 'Настройки' }).first().click()
  await button('Расширения приложения').click()
  await button('Установить из файла').click()
  await choosePath(application, file, 'file')
  expect(await answerBox(application, 'Разрешить')).toContain('Установить Заметки?')
  await card.getByText('Выключено').waitFor()
  await until('no browser for what is off', async () => (await browsers()) === before)
  await button('Включить').click()
  expect(await answerBox(application, 'Разрешить')).toContain('Разрешения: storage, ui.surfaces')
  await card.getByText('Работает').waitFor()

  await button('Все заметки').click()
  const opened = await user.pageWith('web.html')
  await soon(async () => expect(await opened.title()).toBe('Заметки · Все заметки'))
  await opened.close()

  await card.getByText('Подключения и рабочие пространства').click()
  await button('Разрешить папку для агентов').click()
  await choosePath(application, user.agents.project, 'folder')
  await card.getByText(`Агенты: ${user.agents.project}`).waitFor()

  await card.getByText('Диагностика и удаление').click()
  await button('Удалить расширение').click()
  await button('Удалить').click()
  await answerBox(application, 'Разрешить')
  await page.getByText('Расширений пока нет').waitFor()
  await until('no browser for extensions', async () => (await browsers()) === before)
})

test('its pages show over the project, and what is written there is what its tool sees', async () => {
  const state = '.config/YeltoCode/state.json'
  user.write(state, { ...user.read(state), activeWorkspaceId: 'w1' })
  const page = await user.start()
  const application = { page, pageWith: user.pageWith }
  await installExtension(application, NOTES, user.agents.project)
  const surface = page.locator('iframe[title="Веб-страница"]:visible')
  const width = await page.evaluate(() => innerWidth)

  for (const [command, left] of [
    ['open_tab', 240],
    ['open_panel', width - 420],
  ] as const) {
    expect(await manage(page, 'command', { id: NOTES.id, command })).toBe('')
    await soon(async () => expect((await surface.boundingBox())?.x).toBe(left))
    // What is typed before the page listens is lost.
    await soon(async () => {
      await surface.click({ position: { x: 100, y: 62 } })
      await page.keyboard.press('Control+A') // in place of what an earlier try has left in the field
      await page.keyboard.insertText(command)
      await page.keyboard.press('Enter')
      await until(command, () => writtenNotes().includes(command), 2000)
    })
  }
  await page.keyboard.press('Escape')
  await surface.waitFor({ state: 'detached' })

  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1' })).value
  const url = await toolsOf(paneId)
  const added = addNote(url, 'От агента')
  expect(await answerBox(application, 'Разрешить')).toContain('"text": "От агента"')
  const { notes } = JSON.parse(await added)
  // What a busy page took late was typed again, and may be there twice.
  const seen = writtenNotes().slice(0, notes)
  expect(seen).toEqual(expect.arrayContaining(['open_tab', 'open_panel']))
  expect(seen.at(-1)).toBe('От агента')
})

test('an agent keeps its tools when the application dies, and loses them with the extension', async () => {
  user.makeRepository()
  let page = await user.start()
  await installExtension({ page, pageWith: user.pageWith }, NOTES, user.agents.project)
  const { paneId } = (await user.call('POST', '/panes', { agent: 'claude', workspaceId: 'w1', title: 'Раз' })).value
  const url = await toolsOf(paneId)
  await until('the program', () => user.sessions('claude').length === 1)
  await user.crashMain()

  page = await user.start()
  const application = { page, pageWith: user.pageWith }
  await until('the tools again', () => fetch(url).then(Boolean, () => false), 60_000)
  const called = addNote(url, 'Ещё одна')
  await answerBox(application, 'Разрешить')
  expect(await called).toBe('{"notes":1}')

  const sent = await page.evaluate(async (cwd) => {
    const { id: chatId } = await yelto.threadCreate({ cwd })
    const answer = await yelto.chatSend({ chatId, text: 'ответь 42' })
    await yelto.chatDelete(chatId)
    return answer
  }, user.agents.project)
  expect(sent).toMatchObject({ ok: true })
  // The chat is gone, and holds up nothing.
  const kept = manage(page, 'disable', { id: NOTES.id })
  const question = await answerBox(application, 'Отмена')
  expect([question.includes('Терминал «Раз»'), question.includes('Чат')]).toEqual([true, false])
  expect(await kept).toContain('Выключение отменено')

  const late = addNote(url, 'Поздно')
  await user.pageWith('/dialog')
  const disabled = manage(page, 'disable', { id: NOTES.id })
  // The call's own question goes with the session of the agent that asked.
  const dialogs = () =>
    page
      .context()
      .pages()
      .filter((each) => each.url().includes('/dialog'))
  const asked = await until('both questions', () => dialogs().length === 2 && dialogs())
  await asked[1]!.getByRole('button', { name: 'Разрешить' }).click().catch(windowGone)
  expect(await disabled).toBe('')
  expect(await late).toBe('Доступ отозван')
  await soon(async () => expect(await page.evaluate((id) => yelto.ptyHas(id), paneId)).toBe(false))
})
