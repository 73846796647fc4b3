// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { tellUser } from '#pages/kit/ui'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { Pane } from '#shared/window/state'
import { resolveSessionCommands } from './session-commands.ts'
import { useSessionStore } from './store/store.ts'

vi.mock('#pages/kit/ui', async (original) => ({ ...(await original<object>()), tellUser: vi.fn() }))

const commandsOf = (fields: Partial<Pane>) => resolveSessionCommands(workspace('w', [pane('p', fields)]))

test('session commands say why they are unavailable, and do nothing then', () => {
  fakeBridge({ sessionHandoff: vi.fn(), sessionList: vi.fn(), sessionSync: vi.fn() })
  const reasons = (fields: Partial<Pane>) =>
    Object.fromEntries(commandsOf(fields).map(({ id, reason }) => [id, reason]))
  const codex = { conversationId: 'c', agent: 'codex' } as const
  expect(reasons(codex)).toEqual({
    'session:to-codex': 'беседа уже здесь',
    'session:to-claude': undefined,
    'session:to-opencode': undefined,
    'session:open-other': undefined,
    'session:sync': undefined,
    'session:repair': 'доступно после обновления приложения',
  })
  expect(reasons({})).toMatchObject({ 'session:to-claude': 'нет активной беседы', 'session:open-other': undefined })

  const [toCodex, toClaude] = commandsOf(codex)
  toClaude?.run()
  toCodex?.run()
  expect(useSessionStore.getState().requested).toEqual({
    workspaceId: 'w',
    paneId: 'p',
    conversationId: 'c',
    provider: 'claude',
  })
})

test('a sync from the palette that fails says why', async () => {
  fakeBridge({ sessionSync: () => Promise.reject(new Error('файл занят')) })
  commandsOf({ conversationId: 'c', agent: 'codex' })
    .find(({ id }) => id === 'session:sync')
    ?.run()
  await vi.waitFor(() => expect(tellUser).toHaveBeenCalledWith('файл занят'), { timeout: 10_000 })
})
