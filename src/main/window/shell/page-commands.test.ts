import { afterEach, expect, test, vi } from 'vitest'
import { createMemoryDesktop, type MemoryWindow } from '#desktop'
import type { ControlInvoke } from '#shared/window/shell'
import { PageCommands } from './page-commands.ts'

function start() {
  const options = { title: 'main', width: 1000, height: 700, backgroundColor: '#000000' }
  const { page } = createMemoryDesktop().windows.create(options) as MemoryWindow
  const commands = new PageCommands()
  commands.followPage(page)
  return { page, commands, sent: () => page.sent.map(([, command]) => command as ControlInvoke) }
}

afterEach(() => void vi.useRealTimers())

test('commands wait until the page can hear them, and end as it answers', async () => {
  const { page, commands, sent } = start()
  const all = { workspaces: [] }
  const listed = commands.request(page, 'list', {})
  const closed = commands.request(page, 'closePane', { paneId: 'x' })
  const unfit = commands.request(page, 'list', {})
  expect(sent()).toEqual([])
  page.emit('loaded')
  const [first, second, third] = sent()
  commands.handleControlResponse({ id: second!.id, result: null, error: 'панель не найдена: x' })
  commands.handleControlResponse({ id: first!.id, result: all })
  commands.handleControlResponse({ id: third!.id, result: { panes: [] } })
  await expect(closed).rejects.toThrow('панель не найдена: x')
  await expect(unfit).rejects.toThrow('обновите приложение')
  expect(await listed).toBe(all)
})

test('a command without an answer ends after 15 seconds, one without a page at once', async () => {
  vi.useFakeTimers()
  const { page, commands, sent } = start()
  await expect(commands.request(undefined, 'list', {})).rejects.toThrow('Окно YeltoCode ещё не готово')
  const failed = expect(commands.request(page, 'list', {})).rejects.toThrow('Таймаут команды list')
  await vi.advanceTimersByTimeAsync(15_000)
  await failed
  page.emit('loaded')
  expect(sent()).toEqual([])
})
