import { expect, onTestFinished, test, vi } from 'vitest'
import type { MemoryWindow } from '#desktop'
import { createSettingsInForce } from '#main/base/platform'
import { platform } from '#shared/platform'
import { createTestShell } from './testing.ts'

test('a main window that closed without a word ends the application only when no unsaved file goes with it', async () => {
  const quit = vi.fn()
  const { shell, desktop, main } = await createTestShell(createSettingsInForce(), quit)
  shell.ui().windows.openPopout('w')
  const popout = desktop.windows.list().at(-1) as MemoryWindow
  popout.page.unsaved = ['/project/notes.md']

  main.close()
  await vi.waitFor(() => expect(shell.ui().windows.main()).toBeDefined())
  expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringContaining('notes.md') }])
  expect(quit).not.toHaveBeenCalled()

  desktop.dialogs.answer.button = () => 0
  shell.ui().windows.main()?.close()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(popout.isDestroyed()).toBe(false)
})

test('nobody could bring a window back on macOS, so that there too the application ends with its main one', async () => {
  const { isMac } = platform
  Object.assign(platform, { isMac: true })
  onTestFinished(() => void Object.assign(platform, { isMac }))
  const quit = vi.fn()
  const { main } = await createTestShell(createSettingsInForce(), quit)
  main.close()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
})

test('a question that nobody can answer any more does not keep the application running', async () => {
  const quit = vi.fn()
  const { desktop, main } = await createTestShell(createSettingsInForce(), quit)
  main.page.unsaved = ['/project/notes.md']
  const ask = vi.spyOn(desktop.dialogs, 'message').mockReturnValue(new Promise(() => {}))
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce())
  main.close()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
})

test.each([
  ['agents at work', { agents: () => ['Вход'] }],
  ['programs in terminals', { programs: async () => ['Вход'] }],
])('a crashed window that closes ends %s only when the user says so, or closes the next one too', async (_, atWork) => {
  const quit = vi.fn()
  const { shell, desktop, main } = await createTestShell(createSettingsInForce(), quit, undefined, atWork)
  const { windows } = shell.ui()
  main.close()
  await vi.waitFor(() => expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringContaining('Вход') }]))
  const next = windows.main()
  expect([next?.isDestroyed(), quit.mock.calls]).toEqual([false, []])

  const ask = vi.spyOn(desktop.dialogs, 'message').mockReturnValue(new Promise(() => {}))
  next?.close()
  await vi.waitFor(() => expect(ask).toHaveBeenCalledOnce())
  expect(quit).not.toHaveBeenCalled()
  windows.main()?.close()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
})

test.each([
  ['says so', async () => 0],
  ['can not be asked', () => Promise.reject(new Error('no window'))],
])('agents end with a crashed window when the user %s', async (_name, answer) => {
  const quit = vi.fn()
  const { desktop, main } = await createTestShell(createSettingsInForce(), quit, undefined, { agents: () => ['Вход'] })
  const ask = vi.spyOn(desktop.dialogs, 'message').mockImplementation(answer)
  main.close()
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(ask).toHaveBeenCalledOnce()
})

test.each([
  ['another window has them too', ['/project/notes.md', '/project/a.md'], 0],
  ['one of them is nowhere else', ['/project/a.md'], 1],
])('a window closes with unsaved files when %s, after %s questions', async (_name, elsewhere, questions) => {
  const { shell, desktop, main } = await createTestShell(createSettingsInForce())
  shell.ui().windows.openPopout('w')
  const popout = desktop.windows.list().at(-1) as MemoryWindow
  popout.page.unsaved = ['/project/notes.md']
  main.page.unsaved = elsewhere
  desktop.dialogs.answer.button = () => 0
  popout.page.emit('closeRefused')
  await vi.waitFor(() => expect(popout.isDestroyed()).toBe(true))
  expect(desktop.dialogs.boxes).toHaveLength(questions)
})

test('who agrees to the first question twice has not agreed to the second', async () => {
  const quit = vi.fn()
  const { shell, desktop, main } = await createTestShell(createSettingsInForce(), quit)
  shell.tellUnwritten('chats', 'Чаты не сохранены.')
  main.page.unsaved = ['/project/notes.md']
  desktop.dialogs.answer.button = () => 0
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(desktop.dialogs.boxes.map(({ careful, follows }) => [careful, follows])).toEqual([
    [undefined, undefined],
    [true, true],
  ])
})

test('what the disk does not take is told to all pages, and the user is asked before it goes with the application', async () => {
  const quit = vi.fn()
  const { shell, desktop, main } = await createTestShell(createSettingsInForce(), quit)
  shell.tellUnwritten('state', 'Проекты не сохранены.')
  shell.tellUnwritten('chats', 'Чаты не сохранены.')
  shell.tellUnwritten('state', null)
  expect(main.page.sent.at(-1)).toEqual(['state:save-result', 'Чаты не сохранены.'])
  main.page.sent.length = 0
  main.page.reload()
  expect(main.page.sent).toContainEqual(['state:save-result', 'Чаты не сохранены.'])
  main.page.emit('closeRefused')
  await vi.waitFor(() =>
    expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringContaining('Чаты не сохранены.') }]),
  )
  expect(quit).not.toHaveBeenCalled()

  shell.tellUnwritten('chats', null)
  expect(main.page.sent.at(-1)).toEqual(['state:save-result', null])
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(desktop.dialogs.boxes).toHaveLength(1)
})

test.each(['agents', 'programs', 'chats', 'tasks', 'downloads', 'publications', 'profiles'])(
  '%s that are at work end with the application only when the user says so',
  async (kind) => {
    const quit = vi.fn()
    const titles = ['Вход']
    const { shell, desktop, main } = await createTestShell(createSettingsInForce(), quit, undefined, {
      [kind]: () => titles,
    })
    shell.ui().windows.openPopout('w')
    const popout = desktop.windows.list().at(-1) as MemoryWindow
    popout.page.emit('closeRefused')
    await vi.waitFor(() => expect(popout.isDestroyed()).toBe(true))
    expect(desktop.dialogs.boxes).toEqual([])

    main.page.emit('closeRefused')
    await vi.waitFor(() => expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringContaining('Вход') }]))
    expect(quit).not.toHaveBeenCalled()
    titles.pop()
    main.page.emit('closeRefused')
    await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  },
)

test('whatever is at work is asked about in one question', async () => {
  const quit = vi.fn()
  const atWork = { agents: () => ['Вход'], programs: async () => ['Терминал: vite'], tasks: () => ['Корзина'] }
  const { desktop, main } = await createTestShell(createSettingsInForce(), quit, undefined, atWork)
  desktop.dialogs.answer.button = () => 0
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
  expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringMatching(/Вход.*vite.*Корзина/s) }])
})

test.each([
  [false, 'Беседу с агентом можно будет продолжить при следующем запуске'],
  [true, 'только в панелях Claude Code, Codex, OpenCode'],
])('who ends agents that forget their conversations (%s) is not told that all go on', async (forgets, told) => {
  const atWork = { agents: () => ['Вход'], forget: () => forgets }
  const { desktop, main } = await createTestShell(createSettingsInForce(), undefined, undefined, atWork)
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(desktop.dialogs.boxes).toMatchObject([{ detail: expect.stringContaining(told) }]))
})

test.each(['chats', 'tasks', 'publications', 'profiles'])(
  'a page hears when %s begin and end, also one that is new',
  async (kind) => {
    const titles: string[] = []
    const { shell, main } = await createTestShell(createSettingsInForce(), undefined, undefined, {
      [kind]: () => titles,
    })
    const told = () => main.page.sent.splice(0).filter(([channel]) => channel === 'app:atWork')
    const hears = (...now: string[]) => {
      titles.splice(0, titles.length, ...now)
      shell.tellAtWork()
      return told().map(([, on]) => on)
    }
    expect([hears(), hears('Вход'), hears('Вход', 'Корзина')]).toEqual([[], [true], []])
    main.page.reload()
    expect([told(), hears()]).toEqual([[['app:atWork', true]], [false]])
  },
)

test('the application ends only when the user has left his web pages', async () => {
  const quit = vi.fn()
  const mayLeavePages = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  const { main } = await createTestShell(createSettingsInForce(), quit, undefined, { mayLeavePages })
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(mayLeavePages).toHaveBeenCalledWith(main))
  expect(quit).not.toHaveBeenCalled()
  main.page.emit('closeRefused')
  await vi.waitFor(() => expect(quit).toHaveBeenCalledOnce())
})
