import { homedir } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import { requireDisk } from '#shared/platform'
import type { SpawnOptions } from './backend.ts'
import { shellPane } from './test-daemon.ts'
import { createTestTerminals, until } from './testing.ts'

vi.mock('../../../shared/platform/working-folder.ts', { spy: true })

const terminals = createTestTerminals([])
afterEach(() => terminals.shutdown())

test('a pane begins anew at its first start only, whoever starts it', async () => {
  const seen: SpawnOptions[] = []
  let refuse = true
  const launcher = terminals.createLauncher([
    {
      name: 'seen',
      run({ options }) {
        seen.push(options)
        return refuse ? { refuse: 'no network' } : undefined
      },
    },
  ]).requests
  let released = 0
  terminals.on('released', () => released++)
  const start = async (how: 'pty:spawn' | 'pty:spawnBackground', change: Partial<SpawnOptions> = {}) => {
    const before = released
    launcher[how]({ ...shellPane('p', 'sleep 60'), agent: 'claude', ...change })
    await until(() => (refuse ? released > before : terminals.has('p')))
    const { freshSession, resume } = seen.at(-1)!
    if (!refuse) {
      launcher['pty:kill']({ paneId: 'p' })
      await until(() => !terminals.has('p'))
    }
    return { freshSession, resume }
  }
  const anew = { freshSession: true, resume: false }
  const goesOn = { freshSession: false, resume: true }

  launcher['pane:fresh']('p', true)
  expect(await start('pty:spawn')).toEqual(anew)
  refuse = false
  expect(await start('pty:spawnBackground')).toEqual(anew)
  expect(await start('pty:spawn')).toEqual(goesOn)
  expect(await start('pty:spawnBackground')).toEqual(goesOn)
  launcher['pane:fresh']('p', true)
  launcher['pane:fresh']('p', false)
  expect(await start('pty:spawn', { agent: 'codex' })).toEqual(goesOn)
  expect(await start('pty:spawn', { agent: 'shell' })).toEqual({ freshSession: false, resume: false })
})

test('the stages of a launch know the folder in which a pane without one works', async () => {
  const folders: string[] = []
  const { requests } = terminals.createLauncher([
    {
      name: 'seen',
      run({ options }) {
        folders.push(options.cwd)
        return { refuse: '' }
      },
    },
  ])
  requests['pty:spawn']({ ...shellPane('home', ''), cwd: '' })
  await until(() => folders.length > 0)
  expect(folders).toEqual([homedir()])
})

test('no stage asks for the folder of a pane while its disk keeps silent', async () => {
  const run = vi.fn(() => undefined)
  const { requests } = terminals.createLauncher([{ name: 'seen', run }])
  const released = vi.fn()
  terminals.on('released', released)
  vi.mocked(requireDisk).mockRejectedValueOnce(new Error('Диск не отвечает'))
  requests['pty:spawn'](shellPane('silent', ''))
  await until(() => released.mock.calls.length > 0)
  expect(run).not.toHaveBeenCalled()
})

test('a program starts with the size that its pane got while the start was prepared', async () => {
  const stages: (() => void)[] = []
  const launcher = terminals.createLauncher([
    { name: 'slow', run: () => new Promise<undefined>((go) => stages.push(() => go(undefined))) },
  ])
  const { requests } = terminals
  const unseen = (pane: SpawnOptions) => launcher.requests['pty:spawnBackground']({ ...pane, cols: 64, rows: 12 })
  const shown = (pane: SpawnOptions) => launcher.requests['pty:spawn']({ ...pane, cols: 41, rows: 11 })
  const resized = ({ paneId }: SpawnOptions) => requests['pty:resize']({ paneId, cols: 41, rows: 11 })
  const orders = [
    [unseen, resized],
    [unseen, shown],
    [shown, unseen],
  ]
  const panes = orders.map((_, at) => shellPane(`s${at}`, 'stty size; sleep 60'))
  for (const [at, order] of orders.entries()) for (const ask of order) ask(panes[at]!)
  await until(() => stages.length === panes.length)
  const launching = () => panes.filter(({ paneId }) => terminals.isLaunching(paneId)).length
  expect(launching()).toBe(panes.length)
  for (const go of stages) go()
  for (const { paneId } of panes) await until(() => terminals.getBuffer(paneId).includes('11 41'))
  expect(launching()).toBe(0)

  // The view may ask for it only when it runs already.
  const early = shellPane('early', "trap 'stty size' WINCH; echo up; while :; do sleep 0.1; done")
  unseen(early)
  await until(() => stages.length > panes.length)
  stages.at(-1)!()
  await until(() => terminals.getBuffer('early').includes('up\r\n'))
  shown(early)
  await until(() => terminals.getBuffer('early').includes('11 41'))
})
