import { expect, test } from 'vitest'
import { fakePage } from '#bridge/testing'
import { createChange } from './change.ts'

interface Shown {
  restarted?: boolean
  watched?: boolean
  running?: boolean
  job?: string
}

test.each<[string, Shown, string[]]>([
  ['the main window restarted', { restarted: true }, []],
  ['another window shows', { watched: true }, ['pane:restart']],
  ['no window shows', {}, ['kill', 'ensure with begun']],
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
        kill() {
          done.push('kill')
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
