// @vitest-environment happy-dom

import { expect, onTestFinished, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { initBrowserStates } from '#pages/model/browser'
import { noteAgentPane, useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import type { BrowserPaneState, PickRecord, PickView } from '#shared/browser'
import { agentPaneFor, followPicks, insertPickMention, pickTargetTitle } from './pick-target.ts'
import { pickLabel, pickMention } from './pick-words.ts'

const PICK = { id: 'p3', tag: 'button', role: 'Button', name: 'Отправить', text: '', selector: 'form > button.primary' }

test.each<[string, Partial<PickView>, string]>([
  ['a button', { component: 'SignupForm' }, 'p3 · кнопка «Отправить» · form > button.primary · <SignupForm>'],
  [
    'its source',
    { component: 'A', source: 'src/a.tsx:7' },
    'p3 · кнопка «Отправить» · form > button.primary · src/a.tsx:7',
  ],
  ['brackets', { selector: 'a[href]' }, 'p3 · кнопка «Отправить» · ahref'],
  [
    'what would have Claude Code read files',
    { name: 'Купить @~/.ssh/id', selector: 'a@b [\u2060@~/.ssh/id', source: 'src/@ui/a.tsx' },
    'p3 · кнопка «Купить ＠~/.ssh/id» · a@b \u2060＠~/.ssh/id · src/@ui/a.tsx',
  ],
  ['no name', { name: '', selector: 'a' }, 'p3 · кнопка a · a'],
  ['nothing but a tag', { name: '', selector: '', role: '', tag: 'article' }, 'p3 · article'],
  ['nothing at all', { name: '', selector: '', role: '', tag: '' }, 'p3 · элемент'],
])('the mention with %s', (_what, more, mention) => {
  expect(pickMention({ ...PICK, ...more })).toBe(`[браузер ${mention}] `)
})

test('a long name keeps its beginning', () => {
  expect(pickLabel({ ...PICK, name: 'я'.repeat(40) })).toBe(`кнопка «${'я'.repeat(33)}…»`)
})

const browser = (boundPaneId?: string) => pane('b', { agent: 'browser', browser: { scope: 'workspace', boundPaneId } })
const claude = pane('claude', { agent: 'claude' })
const codex = pane('codex', { agent: 'codex' })
const opencode = pane('open', { agent: 'custom', customCommand: 'opencode' })
const shell = pane('shell')

test.each([
  ['the bound pane', [browser('codex'), claude, codex], 'claude', undefined, 'codex'],
  [
    'the active one when the bound one is a shell now',
    [browser('shell'), shell, claude, codex],
    'codex',
    'claude',
    'codex',
  ],
  ['the last used one', [browser(), claude, codex], 'b', 'codex', 'codex'],
  ['Claude Code before others', [browser(), claude, codex], 'b', undefined, 'claude'],
  ['OpenCode when there is nothing else', [browser(), opencode, shell], 'b', 'gone', 'open'],
  ['nobody', [browser(), shell], 'shell', undefined, undefined],
])('a pick goes to %s', (_who, panes, activePaneId, last, wanted) => {
  expect(agentPaneFor(workspace('w', panes, { activePaneId }), 'b', last)?.id).toBe(wanted)
})

test('on the main canvas a pick goes to the agent in whose pane the user has worked there', () => {
  const workspaces = [workspace('w', [browser(), claude, codex], { activePaneId: 'claude' })]
  useStore.setState({ workspaces, screen: 'canvas' })
  onTestFinished(() => useStore.setState({ screen: 'workspace' }))
  expect(pickTargetTitle('b')).toBe('claude')
  noteAgentPane('w', codex)
  expect(pickTargetTitle('b')).toBe('codex')
})

test('only the window that shows the page types the mention, and an agent that sleeps gets it when it wakes', async () => {
  const ptyInput = vi.fn()
  const ptyHas = vi.fn(async () => true)
  const bridge = fakeBridge({ ptyInput, ptyHas, statsRecord: vi.fn() })
  initBrowserStates()
  followPicks()
  useStore.setState({ workspaces: [workspace('w', [browser(), claude])] })
  const hear = async (owned: boolean) => {
    bridge.emit('onBrowserState', { paneId: 'b', owned, tabs: [], activeTabId: '' } as unknown as BrowserPaneState)
    bridge.emit('onBrowserPicked', { paneId: 'b', pick: PICK as unknown as PickRecord })
    await vi.waitFor(() => {})
  }
  await hear(false)
  await hear(true)
  await vi.waitFor(() => expect(ptyInput.mock.calls).toEqual([['claude', pickMention(PICK)]]))
  ptyHas.mockResolvedValue(false)
  expect(insertPickMention('b', PICK)?.title).toBe('claude')
  await vi.waitFor(() => expect(ptyHas).toHaveBeenCalledTimes(2))
  expect(ptyInput).toHaveBeenCalledTimes(1)
})
