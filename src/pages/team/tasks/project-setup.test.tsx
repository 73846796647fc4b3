// @vitest-environment happy-dom

import { fireEvent, screen } from '@testing-library/react'
import { act } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { fill, press, renderPage, tick } from '#pages/kit/ui/testing'
import { useChatSessions } from '#pages/model/chats'
import { useStore } from '#pages/model/workspaces'
import { workspace } from '#pages/model/workspaces/testing'
import type { ProjectSetupPreview } from '#shared/team/tasks'
import { ProjectSetup } from './project-setup.tsx'

const folder: ProjectSetupPreview = {
  root: '/real/app',
  state: 'folder',
  files: [
    { path: '.env', size: 0, excluded: 'Секреты' },
    { path: 'a.txt', size: 5 },
    { path: 'run.sh', size: 9 },
  ],
  digest: 'd1',
}

const bridge = {
  projectSetupInspect: vi.fn(async () => folder),
  projectSetupInitialize: vi.fn(),
  threadCreate: vi.fn(),
}
const [onClose, onReady] = [vi.fn(), vi.fn()]

const open = () =>
  renderPage(<ProjectSetup root="/app" engine="claude" instruction="Сделай" onClose={onClose} onReady={onReady} />)

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
})

test.each<[Partial<ProjectSetupPreview>, button: string, ready: string]>([
  [{ state: 'repository', checkpoint: 'abcdef012345' }, 'Использовать изолированные задачи', '/real/app'],
  [{ state: 'nested', repository: '/real' }, 'Выбрать корень репозитория', '/real'],
])('a folder that is in order is taken as it is: %o', async (part, button, ready) => {
  bridge.projectSetupInspect.mockResolvedValueOnce({ ...folder, ...part })
  await open()
  await press(button)
  expect(onReady).toHaveBeenCalledWith(ready)
})

test('the first commit holds what was chosen and then confirmed', async () => {
  bridge.projectSetupInitialize.mockRejectedValueOnce(new Error('Папка изменилась'))
  bridge.projectSetupInitialize.mockResolvedValueOnce({ root: '/real/app', commit: 'c', files: 2 })
  await open()
  await press('Выбрать доступные (2)')
  await tick(/^Подтверждаю создание .git и коммит 2 выбранных файлов/)
  await fill('Имя автора', 'Анна')
  await fill('Email автора коммита', 'a@b.c')
  expect(screen.getByLabelText<HTMLInputElement>(/^Подтверждаю создание/).checked).toBe(false)
  for (let attempt = 0; attempt < 2; attempt++) {
    await tick(/^Подтверждаю создание/)
    await press('Создать начальный снимок')
  }
  expect(bridge.projectSetupInitialize).toHaveBeenCalledTimes(2)
  expect(bridge.projectSetupInitialize).toHaveBeenLastCalledWith({
    root: '/real/app',
    digest: 'd1',
    paths: ['a.txt', 'run.sh'],
    author: { name: 'Анна', email: 'a@b.c' },
    confirmed: true,
  })
  expect(onReady).toHaveBeenCalledWith('/real/app')
})

test("without isolation the goal waits in the draft of a chat of the folder's workspace", async () => {
  const root = '/app'
  useStore.setState({ workspaces: [workspace('old', [], { root, archived: true }), workspace('shop', [], { root })] })
  bridge.threadCreate.mockResolvedValue({ id: 't1', kind: 'thread', title: '', createdAt: 1, updatedAt: 1 })
  await open()
  await tick('Понимаю: это исходная папка, не рабочая копия')
  await press('Открыть чат в исходной папке')
  expect(bridge.threadCreate).toHaveBeenCalledWith({ workspaceId: 'shop', cwd: '/real/app', engine: 'claude' })
  expect(useChatSessions.getState().drafts.t1).toBe('Сделай')
  expect(onClose).toHaveBeenCalled()
})

test('it stays open while it works, and shows nothing but the reason when the folder is refused', async () => {
  let refuse = (_reason: Error) => {}
  bridge.projectSetupInspect.mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  await open()
  await act(async () => void fireEvent.keyDown(document.activeElement!, { key: 'Escape' }))
  expect(onClose).not.toHaveBeenCalled()
  await act(async () => refuse(new Error('Нужна отдельная папка проекта, не корень диска')))
  expect(screen.getByRole('alert').textContent).toBe('Нужна отдельная папка проекта, не корень диска')
  expect(screen.queryByRole('heading', { name: 'Работать прямо в папке' })).toBeNull()
  await press('Закрыть подготовку')
  expect(onClose).toHaveBeenCalled()
})
