import { tmpdir } from 'node:os'
import { expect, onTestFinished, test } from 'vitest'
import { fakePage } from '#bridge/testing'
import { createTestTerminals, until } from '#main/programs/terminals/testing'
import { createChange } from './change.ts'
import { createPaneHands, type PaneHandsDeps } from './subsystem.ts'

interface Shown {
  restarted?: boolean
  watched?: boolean
  running?: boolean
  job?: string
}

test.each<[string, Shown, string[]]>([
  ['the main window restarted', { restarted: true }, []],
  ['another window shows', { watched: true }, ['pane:restart']],
  ['no window shows', {}, ['stop', 'ensure with begun']],
  ['has no program', { running: false, job: 'of another' }, ['ensure with ']],
  ['runs a site', { restarted: true, job: 'node' }, ['С прежней программой завершилось и то, что здесь шло: node.']],
])(
  'a changed pane that %s starts anew',
  async (_, { restarted = false, watched = false, running = true, job = '' }, steps) => {
    const done: string[] = []
    let runs = running
    const { change } = createChange({
      shell: { inPage: fakePage({ setPaneOpts: () => ({ restarted }) }) },
      terminals: {
        has: () => runs,
        isLaunching: () => false,
        stop() {
          done.push('stop')
          runs = false
        },
        notePane: (_paneId, text) => done.push(text),
        watchers: { isWatched: () => watched, send: (_paneId, channel) => done.push(channel) > 0 },
      },
      runsIn: async () => job,
      leftText: async () => (runs ? 'begun' : ''),
      async ensure(_paneId, { draft }) {
        done.push(`ensure with ${draft()}`)
        return { ok: true }
      },
    })
    expect(await change('setPaneOpts', { paneId: 'p' })).toBe(true)
    expect(done).toEqual(steps)
  },
)

test('a pane whose start is still being prepared starts with what was chosen meanwhile', async () => {
  const terminals = createTestTerminals([])
  onTestFinished(async () => void (await terminals.shutdown()))
  const copied: (() => void)[] = []
  terminals.stages.push({
    name: 'copy',
    run: () => new Promise<undefined>((resolve) => copied.push(() => resolve(undefined))),
  })
  let rights = 'usual'
  const start = () => {
    const customCommand = `echo ${rights} rights; read end`
    const pane = { paneId: 'p', workspaceId: 'w', cwd: tmpdir(), agent: 'custom', customCommand }
    terminals.requests['pty:spawnBackground'](pane)
    return { ok: true, spawned: true } as const
  }
  const setPaneOpts = ({ permissionMode = '' }) => {
    rights = permissionMode
    return { restarted: false }
  }
  const { change } = createPaneHands({
    shell: { inPage: fakePage({ ensurePane: start, setPaneOpts }) },
    terminals,
    harness: { awaitsAnswer: () => false },
    runsIn: async () => '',
  } as unknown as PaneHandsDeps)
  start()
  await until(() => copied.length === 1)
  const changed = change('setPaneOpts', { paneId: 'p', permissionMode: 'plan' })
  await until(() => copied.length === 2)
  for (const done of copied) done()
  expect(await changed).toBe(true)
  await until(() => terminals.getBuffer('p').includes('rights'))
  expect(terminals.getBuffer('p')).toContain('plan rights')
})
