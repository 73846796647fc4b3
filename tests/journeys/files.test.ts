import { once } from 'node:events'
import {
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { until, windowGone } from './support/application.ts'
import { answerBox } from './support/dialogs.ts'
import { createJourney } from './support/journey.ts'
import { RED_PDF } from './support/media-files.ts'
import { onScreen } from './support/screen.ts'
import { SETTLED, savedState, screenOf, screenShows, shellPane, typeLine, workspace } from './support/terminal.ts'

const journey = createJourney({ shared: true })
let page: Page

const at = (name: string) => join(journey.place.home, 'project', name)
const onDisk = (name: string) => readFileSync(at(name), 'utf8')
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const editor = () => page.getByRole('textbox', { name: 'Содержимое файла' })
const editorShows = (text: string) => editor().getByText(text).waitFor()
const CONFLICT = 'Файл изменён снаружи. Ваш черновик сохранён в редакторе.'

/** Leaves the caret at the end of the text. */
async function open(name: string, text: string) {
  await button(name).click()
  await editorShows(text)
  await editor().focus()
  await page.keyboard.press('Control+End')
}

const draftNoted = () => page.locator('.files-document .files-name', { hasText: '•' }).waitFor()
const draftGone = () => page.locator('.files-document .files-name', { hasNotText: '•' }).waitFor()

async function save() {
  await draftNoted()
  await page.keyboard.press('Control+s')
  await draftGone()
}

/** In one step, and with a time of its own, however coarse the clock of the file system is. */
function agentAppends(name: string, text: string) {
  const later = new Date(statSync(at(name)).mtimeMs + 5000)
  const next = at('../next-version')
  writeFileSync(next, onDisk(name) + text)
  utimesSync(next, later, later)
  renameSync(next, at(name))
}

let marks = 0

/** Resolves once the pane has taken in all changes so far: they are reported no later than this one. */
async function changesArrived() {
  const name = `mark-${++marks}`
  writeFileSync(at(name), '')
  await button(name).waitFor()
}

beforeAll(async () => {
  mkdirSync(at('src'), { recursive: true })
  writeFileSync(at('crlf.txt'), 'one\r\ntwo\r\n')
  writeFileSync(at('mixed.txt'), 'раз\r\nдва\n')
  writeFileSync(at('undo.txt'), 'первая\n')
  writeFileSync(at('bom.txt'), '\uFEFFметка\n')
  writeFileSync(at('src/run.sh'), 'echo run\n', { mode: 0o755 })
  symlinkSync('src/run.sh', at('link.sh'))
  writeFileSync(at('notes.md'), 'Заметки\n')
  writeFileSync(at('src/answer.ts'), "export const answer = 'Пустой Путь'\n")
  writeFileSync(at('report.pdf'), RED_PDF)
  // The project is opened through a link, and with a slash at the end.
  const root = join(journey.place.home, 'linked')
  symlinkSync(at(''), root)
  journey.place.write('app/settings.json', SETTLED)
  const panes = [{ id: 'f1', agent: 'files', title: 'Файлы' }, shellPane('t1')]
  journey.place.write('app/state.json', savedState(workspace('w1', `${root}/`, panes)))
  page = (await journey.start()).page
  await screenShows(page, 't1', /[$#]$/)
})

test('a save changes only what was typed, and the editor stays as it is', async () => {
  await open('crlf.txt', 'two')
  await page.keyboard.insertText('three\nfour')
  await save()
  expect(onDisk('crlf.txt')).toBe('one\r\ntwo\r\nthree\r\nfour')
  await changesArrived()
  await page.keyboard.insertText('!')
  await editorShows('four!')
  for (const _ of [1, 2]) await page.keyboard.press('Control+z')
  await editor().getByText('three').waitFor({ state: 'detached' })
  expect(await page.getByRole('alert').count()).toBe(0)

  await open('mixed.txt', 'два')
  await page.keyboard.insertText('три')
  await draftNoted()
  await page.keyboard.press('Control+z')
  await draftGone()
  await page.keyboard.press('Tab')
  await page.keyboard.insertText('с отступом')
  await save()
  expect(onDisk('mixed.txt')).toBe('раз\r\nдва\n  с отступом')

  await open('bom.txt', 'метка')
  await page.keyboard.press('Control+a')
  await page.keyboard.insertText('другое')
  await save()
  expect(onDisk('bom.txt')).toBe('\uFEFFдругое')

  const { mode } = statSync(at('src/run.sh'))
  await open('link.sh', 'echo run')
  await page.keyboard.insertText('exit')
  await save()
  expect(lstatSync(at('link.sh')).isSymbolicLink()).toBe(true)
  expect([onDisk('src/run.sh'), statSync(at('src/run.sh')).mode]).toEqual(['echo run\nexit', mode])
  agentAppends('src/run.sh', ' 7')
  await editorShows('exit 7')
})

test('undo takes back what the user typed, also after a look at another file, and never the work of an agent', async () => {
  await open('undo.txt', 'первая')
  await page.keyboard.insertText('моё')
  await save()
  agentAppends('undo.txt', '\nот агента')
  await editorShows('от агента')
  await open('bom.txt', 'другое')
  await open('undo.txt', 'моё')
  await page.keyboard.press('Control+z')
  await save()
  expect(onDisk('undo.txt')).toBe('первая\n\nот агента')
})

test('when an agent changes the file that is being edited, the user chooses', async () => {
  await open('notes.md', 'Заметки')
  agentAppends('notes.md', 'от агента\n')
  await editorShows('от агента')
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText('моё')
  await draftNoted()
  agentAppends('notes.md', 'ещё от агента\n')
  await page.getByText(CONFLICT).waitFor()
  await page.keyboard.press('Control+s')
  await page.getByText('файл изменён снаружи', { exact: true }).waitFor()
  expect(onDisk('notes.md')).toBe('Заметки\nот агента\nещё от агента\n')

  await button('Показать отличия').click()
  await page.locator('.cm-deletedChunk', { hasText: 'ещё от агента' }).waitFor()
  await button('Перезаписать диск моим').click()
  await button('Записать').click()
  await page.getByText(CONFLICT).waitFor({ state: 'detached' })
  expect(onDisk('notes.md')).toBe('Заметки\nот агента\nмоё')

  // The keyboard is in the text again, and who has gone through the differences can save.
  await page.keyboard.press('Control+End')
  await page.keyboard.insertText('!')
  await draftNoted()
  agentAppends('notes.md', '\nпоследнее')
  await page.getByText(CONFLICT).waitFor()
  await button('Оставить моё').click()
  await page.getByText(CONFLICT).waitFor({ state: 'detached' })
  await save()
  expect(onDisk('notes.md')).toBe('Заметки\nот агента\nмоё!')
  expect(readdirSync(at('')).filter((name) => name.endsWith('.tmp'))).toEqual([])
})

test('tree, quick open and search lead to one draft', async () => {
  await button('src').click()
  await open('answer.ts', 'Пустой Путь')
  await page.keyboard.insertText('// черновик')
  await button('report.pdf').click()
  await page.locator('.files-document iframe').waitFor()

  const search = page.getByRole('textbox', { name: 'Найти файл' })
  await search.fill('sans')
  await search.press('Enter')
  await editorShows('черновик')
  await until('the keyboard in the text', () => editor().evaluate((text) => text === document.activeElement))
  // Emptied first: in the files' text the last query finds nothing either.
  await search.fill('')
  await page.getByRole('checkbox', { name: 'По содержимому' }).check()
  await search.fill('ЕЩЁ ЕГО НЕТ')
  await page.getByText('Ничего не найдено.').waitFor()
  mkdirSync(at('new/deep'), { recursive: true })
  writeFileSync(at('new/deep/late.txt'), '\nещё его нет')
  await button(/^late\.txt:2 — ещё его нет/).click()
  await editorShows('ещё его нет')
})

test('a saved prompt is typed into the pane and not sent; a failed save says so', async () => {
  // Takes pastes, and shows what arrives, control characters included.
  await typeLine(page, 't1', "stty raw -echo; printf '\\033[?2004h'; echo ready$((1+1)); cat -v")
  await screenShows(page, 't1', 'ready2')
  await page.keyboard.press('Control+Alt+p')
  await button('Новый промпт').first().click()
  await page.getByRole('textbox', { name: 'Название' }).fill('Ревью')
  await page.getByRole('textbox', { name: 'Теги' }).fill('ревью, , тесты, ревью')
  await page.getByRole('textbox', { name: 'Текст промпта' }).fill('first\nsecond')

  const file = join(journey.place.data, 'app/prompts.json')
  mkdirSync(`${file}.tmp`)
  await button('Добавить').click()
  await page.getByText(/^Не удалось сохранить: ./).waitFor()
  rmdirSync(`${file}.tmp`)
  await button('Добавить').click()
  await button('Удалить').waitFor()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject([{ title: 'Ревью', tags: ['ревью', 'тесты'] }])

  await button('Вставить ↵').click()
  await until('the keyboard in the terminal', () => page.evaluate(() => !!document.activeElement?.closest('.xterm')))
  // A letter that is typed before that joins the text.
  await screenShows(page, 't1', '201~')
  await page.keyboard.type('END')
  await screenShows(page, 't1', 'END')
  expect(await screenOf(page, 't1')).toMatch(/\^\[\[200~first\s+second\^\[\[201~END/)
})

test('the window does not close over an unsaved file or a running program without a question', async () => {
  await page.getByRole('textbox', { name: 'Найти файл' }).fill('')
  await page.getByRole('checkbox', { name: 'По содержимому' }).uncheck()
  await open('notes.md', 'моё')
  await page.keyboard.insertText('черновик')
  await draftNoted()
  // The driver would answer in the place of the application.
  page.on('dialog', () => {})
  const inFront = () => onScreen(journey.display, 'xdotool', 'getactivewindow', 'getwindowname').catch(() => '')
  const closeWindow = async () => {
    // The key goes to whichever window has the keyboard, and to none right after a question.
    const title = await page.title()
    await until('the window in front', async () => (await inFront()) === title)
    await onScreen(journey.display, 'xdotool', 'key', 'alt+F4')
    return journey.application.pageWith('/dialog')
  }
  const question = await closeWindow()
  await question.getByRole('button', { name: 'Отмена' }).click().catch(windowGone)
  await until('the end of the question', () => question.isClosed())
  await editorShows('черновик')

  const ended = once(journey.application.process, 'exit')
  await closeWindow()
  await answerBox(journey.application, 'Закрыть окно')
  // What the prompt was typed into.
  expect(await answerBox(journey.application, 'Выйти')).toContain('Терминал: cat')
  expect(await ended).toEqual([0, null])
})
