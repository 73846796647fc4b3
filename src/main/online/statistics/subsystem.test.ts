import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Network } from '#main/programs/network'
import { createEvents } from '#shared/base'
import type { PtyExitEvent } from '#shared/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { createStatistics, type StatisticsDeps } from './subsystem.ts'

let userData: string
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'statistics-'))
})
afterEach(() => removeFolder(userData))

test('panes that were closed one after the other never ran at once', async () => {
  const terminals = createEvents<{ exited: [PtyExitEvent] }>('test')
  const { requests, quit } = createStatistics({
    dist: '',
    userData,
    shell: { broadcast: () => {} },
    network: {} as Network,
    account: { getAccount: async () => ({}), on: () => () => {} },
    terminals: terminals as unknown as StatisticsDeps['terminals'],
    skills: { on: () => () => {} },
    library: { on: () => () => {} },
  })
  for (const paneId of ['a', 'b', 'c']) {
    requests['stats:record']('agent_launched', { agent: 'shell', paneId })
    // The pane's view has gone by now, and says nothing.
    terminals.emit('exited', { paneId, exitCode: 0 })
  }
  expect((await requests['stats:get']()).display).toMatchObject({ agents_launched: 3, max_terminals: 1 })
  await quit.finals[0]!.run()
})
