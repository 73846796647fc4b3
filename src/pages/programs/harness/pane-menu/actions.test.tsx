// @vitest-environment happy-dom

import { screen } from '@testing-library/react'
import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { clickNewcomer, press } from '#pages/kit/ui/testing'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { useAgentStatusStore } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { useSessionStore } from '#pages/programs/conversations'
import { respawners } from '#pages/programs/terminal'
import { type ConversationLink, emptyPlan, REST_LEFT } from '#shared/programs/conversations'
import type { ModelCatalog } from '#shared/programs/harness'
import type { Delivered } from '#shared/programs/terminals'
import type { Pane } from '#shared/window/state'
import { type AgentSetting, restart, setEffort, setModel, setPermissionMode } from './agent-actions.ts'
import { PROGRAMS } from './agent-label.ts'
import { agentItems } from './pane-actions.tsx'

const claude: Pane = { id: 'p', title: 'Вход', agent: 'claude', agentSessionId: 's' }
const bridge = {
  paneSubmit: vi.fn(async (): Promise<Delivered> => ({ ok: true })),
  ptyInputEmpty: vi.fn(async (): Promise<boolean | null> => true),
  ptyHas: vi.fn(async () => true),
}

const openWorkspace = (pane: Pane): void =>
  useStore.setState({
    workspaces: [{ id: 'w', name: 'w', root: '/work', panes: [pane], layout: null, createdAt: 0, updatedAt: 0 }],
  })
const paneNow = (): Pane | undefined => useStore.getState().workspaces[0]?.panes[0]

beforeEach(() => {
  vi.clearAllMocks()
  fakeBridge(bridge)
  openWorkspace(claude)
})
afterEach(() => respawners.clear())

const setting = (change: Partial<AgentSetting> = {}): AgentSetting => ({
  workspaceId: 'w',
  pane: claude,
  program: PROGRAMS[0]!,
  live: true,
  status: () => 'idle',
  ...change,
})

const RESTART = 'Усилия применятся после перезапуска — кнопка ниже.'

test.each([
  ['a live agent takes it as a command', {}, true, 'Усилия применены сразу — команда /effort ушла в агента.', 1],
  ['an open question would be answered', { status: () => 'waiting' as const }, true, RESTART, 0],
  ['a draft would be sent off', {}, false, RESTART, 0],
  ['an open list would be answered', {}, null, RESTART, 0],
  ['without a process', { live: undefined }, true, 'Сохранено: применится при следующем запуске панели.', 0],
])('effort: %s', async (_, change, inputEmpty, note, sent) => {
  bridge.ptyInputEmpty.mockResolvedValue(inputEmpty)
  usePaneRuntimeStore.getState().noteLaunch('p', {})
  expect(await setEffort(setting(change), 'high')).toBe(note)
  expect(bridge.paneSubmit.mock.calls).toEqual(sent ? [['p', '/effort high', false, true]] : [])
  expect(paneNow()?.effort).toBe('high')
  expect(usePaneRuntimeStore.getState().runtime.p?.effort).toBe(sent ? 'high' : undefined)
})

test.each([
  ['codex', 'c', 'xhigh', /останется на прежних усилиях/],
  ['codex', undefined, 'xhigh', /применятся после перезапуска/],
  ['codex', 'c', undefined, /применятся после перезапуска/],
  ['claude', 'c', 'xhigh', /применятся после перезапуска/],
] as const)(
  'no effort for %s in the conversation "%s" after %s says what comes of it',
  async (id, conversationId, effort, note) => {
    const pane: Pane = { ...claude, agent: id, conversationId, effort }
    openWorkspace(pane)
    expect(await setEffort(setting({ pane, program: PROGRAMS.find((program) => program.id === id)! }), '')).toMatch(
      note,
    )
  },
)

test('a command that the program did not take, as when it asks something meanwhile, needs a restart', async () => {
  bridge.ptyInputEmpty.mockResolvedValue(true)
  bridge.paneSubmit.mockResolvedValueOnce({ ok: false, reason: 'вопрос' })
  expect(await setEffort(setting(), 'high')).toBe(RESTART)
})

test.each([
  ['claude', 'bypassPermissions', undefined],
  ['codex', 'bypassPermissions', 'acceptEdits'],
  ['codex', undefined, undefined],
] as const)('rights that %s had (%s) are taken back', async (agent, permissionMode, next) => {
  const pane: Pane = { ...claude, agent, permissionMode }
  openWorkspace(pane)
  const program = PROGRAMS.find(({ id }) => id === agent)!
  const note = await setPermissionMode(setting({ pane, program }), '')
  expect([paneNow()?.permissionMode, note?.includes('«авто-правки»')]).toEqual([next, next !== undefined])
})

test.each([
  ['opus', 'c', 'haiku', /сменится после перезапуска/],
  ['', 'c', 'haiku', /останется на прежней модели/],
  ['', undefined, 'haiku', /сменится после перезапуска/],
  ['', 'c', undefined, /сменится после перезапуска/],
])(
  'the choice of the model "%s" in the conversation "%s" with %s says what comes of it',
  (model, conversationId, before, text) => {
    const pane: Pane = { ...claude, model: before, conversationId }
    openWorkspace(pane)
    expect(setModel(setting({ pane }), model)).toMatch(text)
  },
)

test('a restart is told to have failed where no window can do it', async () => {
  const elsewhere = 'Этот терминал открыт в другом окне — перезапустите его там.'
  expect(await restart(setting())).toBe(elsewhere)
  const respawn = vi.fn()
  respawners.set('p', respawn)
  expect(await restart(setting())).toBe('')
  expect(respawn).toHaveBeenCalledOnce()
})

test('a restart asks first when the user works in the shell that the agent has left', async () => {
  fakeBridge({ ...bridge, ptyJob: async () => 'vim' })
  const respawn = vi.fn()
  respawners.set('p', respawn)
  const answer = restart(setting())
  expect((await screen.findByRole('alertdialog')).textContent).toContain('«Вход» ещё выполняется vim')
  // An Enter that was meant for the terminal ends nothing.
  expect(document.activeElement?.textContent).toBe('Отмена')
  await press('Отмена')
  expect(await answer).toBeUndefined()
  expect(respawn).not.toHaveBeenCalled()
})

test.each([
  ['working', 'Агент в «Вход» сейчас работает.'],
  ['waiting', 'Агент в «Вход» ждёт вас.'],
] as const)('a restart asks before it cuts off an agent that is %s', async (status, text) => {
  const respawn = vi.fn()
  respawners.set('p', respawn)
  useAgentStatusStore.getState().apply({ paneId: 'p', status, event: '', ts: 1 })
  onTestFinished(() => useAgentStatusStore.getState().clear('p'))
  for (const [button, answer] of [
    ['Отмена', undefined],
    ['Перезапустить', ''],
  ] as const) {
    const restarted = restart(setting())
    expect((await screen.findByRole('alertdialog')).textContent).toContain(text)
    expect(respawn).not.toHaveBeenCalled()
    await press(button)
    expect(await restarted).toBe(answer)
  }
  expect(respawn).toHaveBeenCalledOnce()
})

test('one question tells of the turn and of the build that a restart would cut off', async () => {
  fakeBridge({ ...bridge, ptyJob: async () => 'cargo' })
  const respawn = vi.fn()
  respawners.set('p', respawn)
  useAgentStatusStore.getState().apply({ paneId: 'p', status: 'working', event: '', ts: 1 })
  onTestFinished(() => useAgentStatusStore.getState().clear('p'))
  const restarted = restart(setting())
  const { textContent } = await screen.findByRole('alertdialog')
  expect(textContent).toMatch(/«Вход» ещё выполняется cargo\..*\s.*Агент в «Вход» сейчас работает\./)
  await press('Перезапустить')
  expect(await restarted).toBe('')
  expect(respawn).toHaveBeenCalledOnce()
})

const itemsOf = (pane: Pane) => agentItems(useStore.getState().workspaces[0]!, pane)

test('the entry of an agent tells what is set, and what still runs; a shell has none', () => {
  usePaneRuntimeStore.getState().noteLaunch('p', { effort: 'low' })
  expect(itemsOf({ ...claude, effort: 'high' }).map(({ tooltip }) => tooltip)).toEqual([
    'Claude: модель авто, усилия high\n⚡ Сейчас запущено: low — примените перезапуском\nКлик — выбрать модель и усилия',
  ])
  expect(itemsOf({ ...claude, agent: 'shell' })).toEqual([])
  usePaneRuntimeStore.getState().noteAsleep('p')
  expect(itemsOf({ ...claude, effort: 'high' })[0]?.tooltip).not.toContain('Сейчас запущено')
})

test('the way back leads to the other program that last had the conversation, and still has its file', () => {
  const links = [
    { provider: 'codex', state: 'ok', lastSeenMtime: 1 },
    { provider: 'opencode', state: 'missing', lastSeenMtime: 2 },
    { provider: 'claude', state: 'ok', lastSeenMtime: 3 },
  ]
  useSessionStore.setState({ links: { c: { links } as ConversationLink } })
  const wayBack = (agent: Pane['agent']) => itemsOf({ ...claude, agent, conversationId: 'c' })[1]
  expect(wayBack('claude')).toMatchObject({ hint: '⇄ 3', tooltip: expect.stringMatching(/вернуться в Codex$/) })
  expect(wayBack('codex')?.tooltip).toMatch(/вернуться в Claude$/)
})

const opencode: Pane = { ...claude, agent: 'custom', customCommand: 'opencode', engineId: 'opencode' }
test.each([
  [claude, ['Агент', 'Модель', 'Усилия', 'Режим прав'], /модель — после перезапуска/],
  [{ ...claude, agent: 'codex' as const }, ['Агент', 'Модель', 'Усилия', 'Режим прав'], /Модель и усилия применяются/],
  [opencode, ['Агент', 'Режим прав'], /^(?!.*усилия)/is],
])('the popover says how the choices of its program take effect', async (pane, sections, text) => {
  openWorkspace(pane)
  const [agent] = itemsOf(pane)
  await act(async () => agent?.run())
  await act(async () => agent?.run())
  const [popover = expect.fail('none is open'), ...others] = document.querySelectorAll('.agent-popover')
  expect(others).toEqual([])
  expect(popover.textContent).toMatch(text)
  expect(popover.textContent).toContain('↻ Перезапустить')
  expect([...popover.querySelectorAll('h3')].map(({ firstChild }) => firstChild?.textContent)).toEqual(sections)
  await act(async () => popover.querySelector<HTMLElement>('[aria-label="Закрыть (Esc)"]')?.click())
  expect(popover.isConnected).toBe(false)
})

test.each([
  ['starting', /модель — после перезапуска/],
  ['ready', /Процесс не запущен — всё сохранится/],
] as const)('without a process yet, and the start "%s", the popover says when a choice counts', async (stage, text) => {
  fakeBridge({ ...bridge, ptyHas: async () => false, paneStartStage: async () => stage })
  await act(async () => itemsOf(claude)[0]?.run())
  expect(document.querySelector('.agent-popover')?.textContent).toMatch(text)
})

test('a switch to another program tells what of the conversation stayed behind', async () => {
  const pane = { ...claude, conversationId: 'c' }
  const to = { provider: 'codex', level: 'native', verifiedAgainst: '1' } as const
  openWorkspace(pane)
  fakeBridge({
    ...bridge,
    sessionPlan: async () => ({ ...emptyPlan('c', to), ok: true, messages: 2 }),
    sessionHandoff: async () => ({
      ok: true,
      conversationId: 'c',
      sessionId: 's2',
      messages: 2,
      warnings: [REST_LEFT],
    }),
  })
  respawners.set('p', vi.fn())
  await act(async () => itemsOf(pane)[0]?.run())
  await press('Codex')
  await press('Перенести и перезапустить')
  expect((await screen.findByRole('alertdialog')).textContent).toContain(REST_LEFT)
  expect([paneNow()?.agent, document.querySelector('.agent-popover')]).toEqual(['codex', null])
  await press('Закрыть')
})

test('a list of models that comes while the popover is open moves none of those that it shows', async () => {
  let answer = (_catalog: ModelCatalog) => {}
  const catalog = new Promise<ModelCatalog>((resolve) => (answer = resolve))
  fakeBridge({ ...bridge, modelsList: () => catalog })
  await act(async () => itemsOf(claude)[0]?.run())
  const shown = () =>
    [...document.querySelectorAll('.agent-popover section:nth-of-type(2) button')].map((chip) => chip.textContent)
  const before = shown()
  expect(before).toContain('Opus')
  const models = ['opus', 'fable', 'sonnet'].map((value) => ({ value, label: value, title: '' }))
  await act(async () => answer({ models, source: 'cli', checkedAt: 0 }))
  expect(shown()).toEqual([...before, 'fable'])
})

test('a choice that has come under the resting pointer takes no click that was meant for another', async () => {
  await act(async () => itemsOf(claude)[0]?.run())
  const chip = [...document.querySelectorAll('.agent-popover button')].find((one) => /^opus$/i.test(one.textContent))!
  await clickNewcomer(chip)
  expect(paneNow()?.model).toBeUndefined()
})
