import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { folderAt, initRepo, type TestFolder } from '#main/base/git/testing'
import type { AgentProgram, AgentRun } from '../agents/home.ts'
import { createAgentUser } from './support/agents.ts'
import { until } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { savedState, screenShows, workspace } from './support/terminal.ts'

const STATE = '.config/YeltoCode/state.json'
const user = createAgentUser({ shared: true })
let page: Page

/** Each test has a project of its own. */
let projects: Record<'copies' | 'changes' | 'worktrees', TestFolder>

function makeProject(name: string) {
  const files = { '.gitignore': 'deps/\n', 'a.txt': 'one\ntwo\nthree\n' }
  const main = initRepo(join(realpathSync(user.agents.home), name), files)
  main.write({ 'deps/keep.txt': 'keep' })
  return main
}

beforeAll(async () => {
  const [copies, changes, worktrees] = [makeProject('copies'), makeProject('changes'), makeProject('worktrees')]
  projects = { copies, changes, worktrees }
  // The user is in the middle of a line, and has a token that nobody told git to ignore.
  copies.write({ 'a.txt': 'one\ntwo\nthree\nprice = ', '.npmrc': '//example.invalid/:_authToken=x' })
  const pane = { id: 'pane-a', agent: 'claude', title: 'Форма', agentSessionId: randomUUID() }
  user.write(
    STATE,
    savedState(
      workspace('copies', copies.root, [pane]),
      workspace('changes', changes.root, []),
      workspace('worktrees', worktrees.root, []),
    ),
  )
  page = await user.start()
})

async function open(name: keyof typeof projects) {
  await page.getByLabel('Режим окна').getByText('Code').click()
  await page.locator('.sidebar .ws-row', { hasText: name }).click()
}

const started = (program: AgentProgram, count = 1) => until(program, () => user.sessions(program)[count - 1])

/** Runs the release script as the agent of that pane would. */
const release = ({ env, cwd }: AgentRun, ...args: string[]) =>
  new Promise<string>((resolve) => {
    execFile(process.execPath, [user.path('.yeltocode/yelto-release.mjs'), ...args], { env, cwd }, (error, out, err) =>
      resolve(`${error?.code ?? 0} ${out}${err}`),
    )
  })

test('two agents work in copies of their own, release in turn, and find their copies again after a restart', async () => {
  const main = projects.copies
  const claude = await started('claude')
  const first = folderAt(claude.cwd)
  expect([first.root, first.git('branch', '--show-current')]).toEqual([
    `${main.root}-worktrees/p-9f285aecdca3`,
    'yelto/pane-9f285aecdca3',
  ])
  const instructions = claude.args[claude.args.indexOf('--append-system-prompt-file') + 1] ?? ''
  expect(readFileSync(instructions, 'utf8')).toMatch(/^ПАРАЛЛЕЛЬНАЯ РАБОТА \(YeltoCode\)\./)
  await screenShows(page, 'pane-a', 'Готовлю этому окну свою копию проекта')

  await user.call('POST', '/panes', { agent: 'codex', workspaceId: 'copies' })
  const codex = await started('codex')
  expect(codex.args.join(' ')).toContain(
    `developer_instructions="ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${codex.cwd};`,
  )
  expect(first.read('deps/keep.txt')).toBe('keep')
  first.write({ 'form.txt': 'форма', 'deps/keep.txt': 'иначе' })
  folderAt(codex.cwd).write({ 'menu.txt': 'меню' })

  const badge = (text: string) => page.locator('.ph-copy', { hasText: text })
  expect(await release(claude, 'start', 'форма')).toContain(
    `0 ГОТОВО: твоя работа в основной папке ${main.root} (ветка main, `,
  )
  const waiting = release(codex, 'start', 'меню')
  await badge('выкатываю…').waitFor()
  await badge('в очереди · 1').waitFor()
  expect(await release(claude, 'done')).toBe('0 ВЫПУЩЕНО. Очередь выпуска освобождена.\n')
  expect(await waiting).toMatch(/^0 ГОТОВО/)
  expect([main.committed(), main.read('deps/keep.txt')]).toEqual([
    ['.gitignore', 'a.txt', 'form.txt', 'menu.txt'],
    'keep',
  ])
  expect([first.read('a.txt'), first.read('.npmrc')]).toEqual([main.read('a.txt'), main.read('.npmrc')])
  expect([main.git('log', '--format=%s'), main.git('status', '--porcelain')]).toEqual([
    expect.not.stringContaining('снимок'),
    ' M a.txt',
  ])

  await page.evaluate(() => yelto.paneAwaitReady('pane-a'))
  await badge('выпущено ✓').click()
  await screenShows(page, 'pane-a', /Выпусти\s*свою\s*работу\s*на\s*прод/)

  await user.quit()
  expect(user.savedPane().cwd).toBe(first.root)
  page = await user.start()
  expect((await started('claude', 2)).cwd).toBe(first.root)
  await page.locator('.ph-copy', { hasText: 'своя копия' }).first().waitFor()
})

test('the changes of a thread’s folder are staged by hunks, commented, discarded and committed', async () => {
  const main = projects.changes
  main.git('config', 'user.name', 'Аня')
  main.git('config', 'user.email', 'anya@example.invalid')
  const remote = folderAt(user.path('remote.git'))
  mkdirSync(remote.root)
  remote.git('init', '--bare')
  main.git('remote', 'add', 'origin', remote.root)
  main.git('push', '-u', 'origin', 'main')
  remote.write({ 'hooks/pre-receive': '#!/bin/sh\nexit 1\n' }, 0o755)

  await open('changes')
  await page.getByLabel('Режим окна').getByText('Chat').click()
  await page.locator('.sidebar').getByRole('button', { name: 'Новый тред в «changes»' }).click()
  await page.getByRole('button', { name: 'Изменения', exact: true }).click()
  const panel = page.getByRole('complementary', { name: 'Изменения' })
  const press = (name: string | RegExp) => panel.getByRole('button', { name, exact: true }).click()
  const shows = (text: string | RegExp) => panel.getByText(text).waitFor()
  await shows('В рабочей копии нет изменений.')

  // The end of a turn refreshes the list.
  main.write({ 'a.txt': 'one\nTWO\nthree\n', 'заметка.txt': 'привет\nмир' })
  const draft = page.getByLabel('Сообщение', { exact: true })
  await draft.fill('поправь')
  await draft.press('Enter')
  await page
    .getByRole('region', { name: 'Беседа' })
    .getByText(/ токенов · /)
    .waitFor()
  await press(/a\.txt/)
  await press('Включить фрагмент в коммит')
  await shows('Убрать фрагмент из коммита')
  expect(main.git('diff', '--cached', '--name-only')).toBe('a.txt')

  await press(/заметка\.txt/)
  await press('Замечание к строке 2')
  await panel.getByRole('textbox', { name: 'Замечание к строке 2 (новая)' }).fill('Кому?')
  await press('Сохранить замечание')
  await draft.fill('Посмотри:')
  await press('В черновик агенту (1)')
  await shows('Добавлено в черновик.')
  expect(await draft.inputValue()).toMatch(
    /^Посмотри:\n\nИсправь выбранные замечания.*\n\nзаметка\.txt, строка 2\n> мир\nКому\?$/s,
  )
  main.write({ 'заметка.txt': 'иначе' })
  await press('Обновить')
  await shows('иначе')
  await shows('Строка 2 · рабочая копия · устарело')

  await press('Отменить файл…')
  await press('Подтвердить')
  const backup = (await panel.getByText('Отменено. Копия: ').innerText()).replace('Отменено. Копия: ', '')
  expect([main.has('заметка.txt'), readFileSync(backup, 'utf8')]).toEqual([false, 'иначе'])

  await panel.getByLabel('Сообщение коммита').fill('Заглавные')
  await press('Коммит + Push…')
  await press('Подтвердить')
  // A push into a folder runs the hooks of the repository there.
  await answerBox(user, 'Доверяю')
  await shows('Не опубликовано коммитов: 1')
  await shows(`Коммит ${main.head().slice(0, 8)} создан; публикация не завершена.`)
  expect(await panel.getByLabel('Сообщение коммита').inputValue()).toBe('')
})

test('the worktree dialog opens a pane in each new worktree, and removes one with changes only by force', async () => {
  const main = projects.worktrees
  const view = page.locator('.workspace-view:not([hidden])')
  await open('worktrees')
  const dialog = page.getByRole('dialog', { name: 'Worktree' })
  const press = (name: string) => dialog.getByRole('button', { name }).first().click()
  await view.locator('.launch').waitFor()
  await page.keyboard.press('Control+Alt+G')
  await dialog.getByRole('spinbutton').fill('2')
  await dialog.getByRole('radio', { name: 'Терминал' }).click()
  await press('Создать 2')
  await view.locator('.pane-title', { hasText: 'wt-2' }).waitFor()

  const worktree = folderAt(join(`${main.root}-worktrees`, 'yelto-wt-1'))
  worktree.commit({ 'b.txt': '' })
  worktree.write({ 'черновик.txt': '' })
  await page.keyboard.press('Control+Alt+G')
  await dialog.getByLabel('удалять ветку').check()
  await press('🗑 Удалить')
  await dialog.getByText('В копии есть незакоммиченные изменения (1).').waitFor()
  await press('Удалить принудительно')
  const question = page.getByRole('alertdialog')
  expect(await question.innerText()).toContain('Безвозвратно пропадут незакоммиченные файлы (1): черновик.txt')
  await question.getByRole('button', { name: 'Удалить' }).click()
  await dialog.getByText('Ветка yelto/wt-1 оставлена').waitFor()
  await expect
    .poll(async () => [worktree.has('.'), await view.locator('.pane-title').allInnerTexts()])
    .toEqual([false, ['wt-2']])
})
