// @vitest-environment happy-dom

import { expect, onTestFinished, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { setTyped, typedIn } from '#pages/model/chats'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { useStore } from '#pages/model/workspaces'
import { pane, workspace } from '#pages/model/workspaces/testing'
import { forgetGonePanes } from './gone-panes.ts'

test('what was noted of a pane goes with it, and not when it moves to another workspace', () => {
  fakeBridge({})
  onTestFinished(forgetGonePanes())
  const [moved, closed] = [pane('moved'), pane('closed')]
  useStore.setState({ workspaces: [workspace('one', [moved, closed]), workspace('two')] })
  for (const id of ['moved', 'closed']) {
    usePaneRuntimeStore.getState().noteLaunch(id, { model: 'opus' })
    setTyped(`files:${id}`, 'запрос')
  }
  useStore.setState({ workspaces: [workspace('one'), workspace('two', [moved])] })
  expect(Object.keys(usePaneRuntimeStore.getState().runtime)).toEqual(['moved'])
  expect(['moved', 'closed'].map((id) => typedIn(`files:${id}`))).toEqual(['запрос', ''])
})
