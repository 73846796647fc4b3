// @vitest-environment happy-dom

import { expect, test } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { useStore } from '#pages/model/workspaces'
import { ownAgentPart } from './part.ts'

test('the key of the general agent leads there and back', () => {
  fakeBridge({})
  useStore.setState({ activeWorkspaceId: 'w', screen: 'workspace' })
  const screens = Array.from({ length: 3 }, () => {
    ownAgentPart.actions?.['command-bar']?.()
    return useStore.getState().screen
  })
  expect(screens).toEqual(['global-agent', 'workspace', 'global-agent'])
})
