import { expect, it } from 'vitest'
import { listed } from '#bridge/testing'
import { targetsIn } from './targets.ts'

it('offers the agents of open workspaces, and no shells', () => {
  const panes = (name: string) => [
    { id: `${name}-agent`, agent: 'claude' as const },
    { id: `${name}-shell`, agent: 'shell' as const },
    { id: `${name}-by-hand`, agent: 'shell' as const },
  ]
  const workspaces = listed([
    { id: 'old', archived: true, panes: panes('old') },
    { id: 'new', panes: panes('new') },
  ])
  const statusOf = (id: string) => (id.endsWith('by-hand') ? 'idle' : undefined)
  expect(targetsIn(workspaces, null, statusOf).panes.map(({ id }) => id)).toEqual(['new-agent', 'new-by-hand'])
})
