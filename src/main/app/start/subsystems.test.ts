// All subsystems as the application wires them, on a desktop in memory.
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { decodeValue, encodeValue, type PageFrame, type Yelto } from '#bridge'
import { bridgeTable, installBridge, type Member } from '#bridge/testing'
import { type AppPage, createMemoryDesktop, type MemoryDesktop, type MemoryWindow, type PageMessages } from '#desktop'
import { PromptDelivery, TurnResume } from '#main/programs/harness'
import type { LaunchStage } from '#main/programs/terminals'
import { removeFolder } from '../../../../tests/remove-folder.ts'
import { runStart } from './start.ts'
import { startPlan } from './start-plan.ts'
import { checkAllListed, createSubsystems, type Subsystems } from './subsystems.ts'

let folder: string
let subsystems: Subsystems
let desktop: MemoryDesktop
let table: PageMessages
let main: MemoryWindow
let remote: Required<Yelto>

/** A page and the main process with nothing between them but the texts that they exchange. */
function connect(page: AppPage): Required<Yelto> {
  let deliver = (_text: string, _beside: string[]) => {}
  installBridge({
    async post(sent) {
      const [kind, id, channel, args] = decodeValue(sent) as PageFrame
      if (kind === 'm') return table.message(page, channel, args)
      const answer = await table.request(page, channel, args).then(
        (value) => ['a', id, true, value],
        (error: Error) => ['a', id, false, error.message],
      )
      const beside: string[] = []
      deliver(encodeValue(answer, beside), beside)
    },
    ask: () => encodeValue(null),
    onFrame: (listener) => {
      deliver = listener
    },
    onLeave() {},
    pathOf: () => '',
    values: { platform: 'linux', windowsBuild: 0 },
  })
  return yelto as Required<Yelto>
}

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'wiring-'))
  vi.stubEnv('HOME', folder)
  vi.stubEnv('YELTO_DATA_DIR', folder)
  subsystems = createSubsystems({ dist: folder, userData: folder }, { quitting: () => false, quit() {}, leave() {} })
  desktop = createMemoryDesktop()
  await subsystems.shell.openDesktop(async ({ messages }) => {
    table = messages
    return desktop
  })
  await subsystems.stored.loadWorkspaces()
  subsystems.shell.openWindows(undefined)
  main = desktop.windows.list()[0] as MemoryWindow
  remote = connect(main.page)
})
afterEach(async () => {
  await Promise.all([subsystems.stored.state.flush().catch(() => {}), subsystems.shell.placesSaved()])
  vi.useRealTimers()
  vi.unstubAllEnvs()
  removeFolder(folder)
})

const sentTo = ({ page }: MemoryWindow, channel: string) =>
  page.sent.filter(([name]) => name === channel).map(([, payload]) => payload)

test('every channel on which pages ask or tell something is served', () => {
  const served = subsystems.all.flatMap(({ requests = {} }) => Object.keys(requests))
  const wanted = Object.values<Member>(bridgeTable).map((member) => {
    if (member.kind === 'event') return member.watch
    return 'channel' in member ? member.channel : undefined
  })
  expect(served.sort()).toEqual(wanted.filter((channel) => channel !== undefined).sort())
})

test('every start step finds the steps that it waits for, and the window needs only the desktop', async () => {
  const plan = startPlan(subsystems, { dist: folder, userData: folder }, async () => createMemoryDesktop())
  const results = await runStart(
    plan.map((step) => ({ ...step, run() {} })),
    () => {},
  )
  expect(results.size).toBe(plan.length)
  const needed = (name: string): string[] => [
    name,
    ...(plan.find((step) => step.name === name)?.needs ?? []).flatMap(needed),
  ]
  expect(needed('window')).toEqual(['window', 'desktop'])
})

test('a launch stage that is left out of the list stops the start', () => {
  const [, ...others] = subsystems.all.flatMap(({ stages = {} }) => Object.values(stages))
  expect(() => checkAllListed(subsystems.all, others as LaunchStage[])).toThrow('"plan"')
})

test.each([
  { name: 'an interrupted turn', cutOff: true },
  { name: 'none', cutOff: false },
])('the pass over hidden panes after a start with $name', async ({ cutOff }) => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(TurnResume.prototype, 'load').mockReturnValueOnce(cutOff ? ['p1'] : [])
  const pass = vi.spyOn(TurnResume.prototype, 'pendingIds').mockClear()
  subsystems.continuation.loadInterruptedTurns()
  // The page of a new main window loads for the first time.
  main.destroy()
  subsystems.shell.ui().windows.openMain()
  await vi.advanceTimersByTimeAsync(8000)
  expect(pass).toHaveBeenCalledTimes(cutOff ? 1 : 0)
})

test('answers and failures of the subsystems reach the page', async () => {
  await expect(remote.appVersion()).resolves.toMatch(/^\d+\.\d+\.\d+/)
  vi.spyOn(subsystems.stored.state, 'flush').mockRejectedValueOnce(new Error('Место на диске кончилось'))
  await expect(remote.retryStateSave()).rejects.toThrow('Место на диске кончилось')
})

test('an accepted state goes to the other windows, a refused one nowhere', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await remote.popoutWorkspace('w1')
  const popout = desktop.windows.list()[1] as MemoryWindow
  const state = { ...(await remote.loadState()), version: 1 } as never
  remote.saveState(state)
  remote.saveState(null as never)
  expect(sentTo(popout, 'state:changed')).toEqual([[state, 1]])
  expect(sentTo(main, 'state:changed')).toEqual([])
})

test('a window that loads sees the last change of the others', async () => {
  const workspace = { id: 'new', root: folder, panes: [] }
  remote.saveState({ ...(await remote.loadState()), version: 1, workspaces: [workspace] } as never)
  expect(await remote.loadState()).toMatchObject({ version: 2, workspaces: [workspace] })
})

test('only true turns full screen on', async () => {
  await expect(remote.setFullscreen('yes' as never)).resolves.toBe(false)
  await expect(remote.toggleFullscreen()).resolves.toBe(true)
  expect(main.isFullScreen()).toBe(true)
})

test('a picture beside text on the clipboard is left alone', async () => {
  vi.spyOn(desktop.clipboard, 'readText').mockResolvedValue('abc')
  vi.spyOn(desktop.clipboard, 'readImage').mockResolvedValue(Buffer.from([1]))
  await expect(remote.clipboardReadImage()).resolves.toBeNull()
})

test('typed text reaches the terminals, and a message that fails leaves the next one alone', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const write = vi.fn().mockImplementationOnce(() => {
    throw new Error('нет процесса')
  })
  subsystems.terminals.takeBackend({ write } as never)
  remote.ptyInput('p1', 'l')
  remote.ptyInput('p1', 's')
  expect(write).toHaveBeenLastCalledWith('p1', 's')
})

test.each([' ', 'x'.repeat(100_001)])('the prompt %# is refused', async (text) => {
  const submit = vi.spyOn(PromptDelivery.prototype, 'submit')
  expect(await remote.paneSubmit('t1', text)).toEqual({ ok: false, reason: expect.stringMatching(/^текст/) })
  expect(submit).not.toHaveBeenCalled()
})
