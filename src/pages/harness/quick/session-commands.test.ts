import { expect, test } from 'vitest'
import { resolveSessionCommands } from './session-commands.ts'

test('session commands say why they are unavailable', () => {
  // Only their presence counts, and two of these rows have no types yet.
  Object.assign(yelto, { sessionHandoff: () => {}, sessionList: () => {}, sessionSync: () => {} })
  const reasons = (pane: Parameters<typeof resolveSessionCommands>[0]) =>
    Object.fromEntries(resolveSessionCommands(pane).map(({ id, reason }) => [id, reason]))
  expect(reasons({ conversationId: 'c', provider: 'codex' })).toEqual({
    'session:to-codex': 'беседа уже здесь',
    'session:to-claude': undefined,
    'session:to-opencode': undefined,
    'session:open-other': undefined,
    'session:sync': undefined,
    'session:repair': 'доступно после обновления приложения',
  })
  expect(reasons({})).toMatchObject({ 'session:to-claude': 'нет активной беседы', 'session:open-other': undefined })
})
