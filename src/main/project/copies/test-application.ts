import { isTrusted } from '#main/base/trust'
import type { Launch } from '#main/programs/terminals'
import { createEvents } from '#shared/base'
import { treeCalls } from './contents/tree-calls.ts'
import { type CopiesDeps, createCopies } from './subsystem.ts'

// An application for tests to kill, as far as copies take part in it. Its panes outlive it.

export interface Asked {
  id: number
  paneId: string
  /** "launch" answers the folder in which the pane's program starts; others are those of the release script. */
  command: string
  body: object
}

const [root = '', ...paneIds] = process.argv.slice(2)
const stored = createEvents<Record<string, [unknown]>>('stored')
const copies = createCopies({
  shell: { broadcast() {}, trusts: isTrusted },
  stored: { on: stored.on },
  harness: { askedBeforeStart: () => () => {}, on: createEvents('harness').on },
  trees: treeCalls,
  trash: async () => {},
  continuation: { goesOn: () => false },
  conversations: { panes: { folderOf: async () => undefined } },
  terminals: { on: createEvents('terminals').on, has: () => true, notePane() {} },
} as unknown as CopiesDeps)
stored.emit('workspacesSaved', { workspaces: [{ id: 'w', root, panes: paneIds.map((id) => ({ id, title: id })) }] })
for (const step of copies.start) await step.run()

async function launch(paneId: string) {
  const options = { paneId, workspaceId: 'w', agent: 'claude', cwd: root, freshSession: true }
  const launch: Launch = { options, extras: { env: {}, settingsEnv: {}, configOverrides: [] }, background: false }
  await copies.stages.parallel.run(launch)
  return launch.options.cwd
}

process.on('message', async ({ id, paneId, command, body }: Asked) => {
  const answer = command === 'launch' ? launch(paneId) : copies.parallelHandle(command, body, paneId, () => true)
  process.send?.({ id, answer: await answer })
})
process.send?.('ready')
