// @vitest-environment happy-dom

import headless from '@xterm/headless'
import type { ILink, ILinkProvider, Terminal } from '@xterm/xterm'
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { openLink } from '#pages/model/browser'
import { useSettingsStore } from '#pages/model/settings'
import { createDocWatcher, docCandidates } from './doc-watcher.ts'
import { oscLinkMismatch } from './osc-link.ts'
import { registerTerminalLinks } from './provider.ts'

const bridge = {
  pathResolve: vi.fn(),
  ptyFolder: vi.fn(async () => ''),
  openDoc: vi.fn(async () => ''),
  openExternal: vi.fn(),
  showItemInFolder: vi.fn(),
  clipboardWrite: vi.fn(async () => {}),
}

/** Folders end in a slash. */
function filesAre(...paths: string[]): void {
  bridge.pathResolve.mockImplementation(async (text: string, cwd: string) => {
    const found = paths.find((path) => path.replace(/\/$/, '') === text.replace(/\/$/, ''))
    return { exists: !!found, isDir: !!found?.endsWith('/'), path: `${cwd}/${text}` }
  })
}

const linkSettings = (change: object): void =>
  useSettingsStore.setState(({ settings }) => ({ settings: { ...settings, ...change } }))

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
  linkSettings({ autoOpenAgentDocs: false })
  filesAre()
})
afterEach(() => vi.useRealTimers())

/** Prints rows and asks for the links of each, with the cursor on a prompt of its own below. */
async function linksIn(rows: string[], cols = 40, runsAgent = true) {
  const term = new headless.Terminal({ cols, rows: 12, allowProposedApi: true })
  let provider: ILinkProvider | undefined
  const windowed = Object.assign(term, {
    hasSelection: () => false,
    registerLinkProvider(given: ILinkProvider) {
      provider = given
      return { dispose() {} }
    },
  }) as unknown as Terminal
  registerTerminalLinks(
    windowed,
    () => '/work',
    'p',
    () => runsAgent,
  )
  await new Promise<void>((done) => term.write([...rows, '$ src/main.ts'].join('\r\n'), done))
  const ask = (line: number) =>
    new Promise<ILink[]>((answer) => provider?.provideLinks(line, (links) => answer(links ?? [])))
  return { term: windowed, ask, texts: async (line: number) => (await ask(line)).map(({ text }) => text) }
}

test('a path is a link only when the file exists, and never in the prompt', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  filesAre('src/main.ts')
  const { texts, ask } = await linksIn(['see src/main.ts:12 and src/none.ts'])
  expect(await texts(1)).toEqual(['src/main.ts'])
  expect((await ask(1))[0]?.range).toEqual({ start: { x: 5, y: 1 }, end: { x: 15, y: 1 } })
  expect(await texts(2)).toEqual([])
  // The answers are still fresh.
  expect(bridge.pathResolve).toHaveBeenCalledTimes(2)
})

test('a path leads to the file beside the command that has named it, or else to the one in the pane’s folder', async () => {
  const files = ['/work/src/a.ts', '/work/api/src/a.ts', '/work/src/b.ts']
  bridge.pathResolve.mockImplementation(async (text: string, cwd: string) => {
    const path = `${cwd}/${text}`
    return { exists: files.includes(path), isDir: false, path }
  })
  bridge.ptyFolder.mockResolvedValueOnce('/work/api')
  const { ask } = await linksIn(['src/a.ts:1', 'src/b.ts:2'])
  for (const [line, path] of ['/work/api/src/a.ts', '/work/src/b.ts'].entries()) {
    const [link] = await ask(line + 1)
    await act(async () => link?.activate(new MouseEvent('click'), link.text))
    const items = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')]
    await act(async () => items.at(-1)?.click())
    expect(bridge.clipboardWrite).toHaveBeenLastCalledWith(path)
  }
})

test('its menu ends with the folder and the copied absolute path', async () => {
  filesAre('src/main.ts')
  const { ask } = await linksIn(['src/main.ts:12'])
  const [link] = await ask(1)
  await act(async () => link?.activate(new MouseEvent('click', { clientX: 5, clientY: 5 }), link.text))
  const items = [...document.querySelectorAll<HTMLElement>('[role=menuitem]')]
  const labels = items.map((item) => item.textContent)
  expect(labels).toEqual([
    '📝 Открыть в редакторе, строка 12',
    '📄 Открыть файл',
    '🗂 Показать в папке',
    '📋 Копировать путь',
  ])
  bridge.clipboardWrite.mockRejectedValueOnce(new Error('буфер занят'))
  await act(async () => items.at(-1)?.click())
  expect(bridge.clipboardWrite).toHaveBeenCalledWith('/work/src/main.ts')
  expect(document.querySelector('[role=menu]')).toBeNull()
  const refusal = document.querySelector('[role=alertdialog]')
  expect(refusal?.textContent).toContain('Скопировать не удалось: буфер занят')
  await act(async () => refusal?.querySelector('button')?.click())
})

test.each([
  ['a program that reads the mouse has the plain click', false, {}, 0],
  ['a click with Shift is for the link', false, { shiftKey: true }, 1],
  ['agents leave all clicks to the links', true, {}, 1],
])('%s', async (_, runsAgent, keys, opened) => {
  const { ask } = await linksIn(['\x1b[?1000hhttps://example.org/a'], 40, runsAgent)
  const [link] = await ask(1)
  link?.activate(new MouseEvent('click', keys), link.text)
  expect(bridge.openExternal).toHaveBeenCalledTimes(opened)
})

test.each([
  [
    'wrapped by the terminal',
    ['/home/user/projects/long/name/file.ts'],
    ['/home/user/projects/long/name/file.ts'],
    [1, 2],
  ],
  [
    'broken by the agent',
    ['│ src/pages/terminal/', '│ links/rows.ts │'],
    ['src/pages/terminal/links/rows.ts', 'src/pages/terminal/'],
    [1, 2],
  ],
])('a path %s is one link on each of its lines', async (_, rows, files, lines) => {
  filesAre(...files)
  const { texts } = await linksIn(rows, 24)
  for (const line of lines) expect(await texts(line)).toEqual([files[0]])
})

test('an address is not continued on the next line', async () => {
  const { texts } = await linksIn(['https://example.org/a', '  b.html'])
  expect(await texts(1)).toEqual(['https://example.org/a'])
})

test.each([
  ['a longer path wins over a folder', ['docs/My/', 'docs/My plan/x.md'], 'docs/My plan/x.md'],
  ['a file wins over longer paths', ['docs/My', 'docs/My plan/x.md'], 'docs/My'],
])('%s', async (_, files, expected) => {
  filesAre(...files)
  const { texts } = await linksIn(['open docs/My plan/x.md'])
  expect(await texts(1)).toEqual([expected])
})

test.each([
  ['github.com', 'https://example.org/x', 'example.org'],
  ['https://GitHub.com/a', 'https://www.github.com/b', undefined],
  ['пример.рф', 'https://xn--e1afmkfd.xn--p1ai/', undefined],
  ['see github.com', 'https://example.org', undefined],
  ['issue', 'https://example.org', undefined],
  ['github.com', 'no address', undefined],
])('the marked link %s to %s asks about %s', (text, uri, host) => {
  expect(oscLinkMismatch(text, uri)).toBe(host)
})

test('only web addresses are opened', () => {
  for (const text of ['ya.ru', 'javascript:alert(1)']) openLink(text, {})
  expect(bridge.openExternal.mock.calls).toEqual([['https://ya.ru']])
})

test('documents that an agent names are proposed once, after a pause and only when wanted', async () => {
  vi.useFakeTimers()
  filesAre('docs/plan.md')
  const watcher = createDocWatcher(() => '/work', true)
  watcher.feed('docs/plan.md')
  linkSettings({ autoOpenAgentDocs: true })
  await vi.advanceTimersByTimeAsync(700)
  expect(bridge.pathResolve).not.toHaveBeenCalled()

  for (const output of ['\x1b[32mdocs/pl', 'an.md\x1b[0m ready']) watcher.feed(output)
  await vi.advanceTimersByTimeAsync(700)
  watcher.feed('docs/plan.md')
  await vi.advanceTimersByTimeAsync(700)
  expect(bridge.openDoc.mock.calls).toEqual([['/work/docs/plan.md']])
  watcher.dispose()
})

test('a document that is named before its agent has written it is proposed once it is there, and once it is newer', async () => {
  vi.useFakeTimers()
  linkSettings({ autoOpenAgentDocs: true })
  const watcher = createDocWatcher(() => '/work', true)
  const proposals: number[] = []
  for (const mtimeMs of [0, 1, 1, 2]) {
    bridge.pathResolve.mockResolvedValue({ exists: mtimeMs > 0, isDir: false, path: '/work/plan.md', mtimeMs })
    watcher.feed('plan.md')
    await vi.advanceTimersByTimeAsync(700)
    proposals.push(bridge.openDoc.mock.calls.length)
  }
  expect(proposals).toEqual([0, 1, 1, 2])
  watcher.dispose()
})

test('six documents of a stretch of output count, each once', () => {
  const names = Array.from({ length: 8 }, (_, n) => `doc${n}.md`)
  expect(docCandidates(['doc0.md', 'main.ts', ...names].join(' '))).toEqual(names.slice(0, 6))
})

test('a document is found where the program moved its cursor in place of blanks', () => {
  expect(docCandidates('Отчёт\x1b[1Cв\x1b[1Cdocs/report.md\x1b[7;3HГотово')).toEqual(['docs/report.md'])
})
