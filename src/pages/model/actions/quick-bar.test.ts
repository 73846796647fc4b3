// @vitest-environment happy-dom

import { expect, test, vi } from 'vitest'
import { useSettingsStore } from '#pages/model/settings'
import { bumpQuickAction, pickAutoQuick, resolveQuickBar } from './quick-bar.ts'

// A counted action is saved a moment later, which must not fall into the end of the run.
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

test.each([
  [{}, 4, ['add-claude', 'add-codex', 'add-opencode', 'add-shell']],
  [{ sessions: 5, memory: 5, prompts: 2 }, 2, ['sessions', 'memory']],
  [{ tile: -3, layout: Number.NaN, folder: 1 }, 2, ['folder', 'add-claude']],
  [{}, -1, []],
])('the automatic bar for %o', (counts, count, ids) => expect(pickAutoQuick(counts, count)).toEqual(ids))

test('the manual bar keeps the order, each action once, and leaves out what the window lacks', () => {
  const settings = { quickBarMode: 'manual' as const, quickBarItems: ['settings', 'command', 'command', 'nope'] }
  const ids = (popout: boolean) => resolveQuickBar(settings, popout).map(({ id }) => id)
  expect(ids(false)).toEqual(['settings', 'command'])
  expect(ids(true)).toEqual(['command'])
})

test('only known actions are counted', () => {
  bumpQuickAction('tile')
  bumpQuickAction('tile')
  bumpQuickAction('nope')
  expect(useSettingsStore.getState().settings.quickBarCounts).toEqual({ tile: 2 })
})
