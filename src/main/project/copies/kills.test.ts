import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { expect, onTestFinished, test, vi } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { trustFolder } from '#main/base/trust'
import { bundlePrograms } from '#main/programs/terminals/testing'
import type { ReleaseReply } from './replies.ts'
import type { Asked } from './test-application.ts'

/** `KILLS=50 npx vitest run --project unit copies/kills` takes minutes. */
const KILLS = Number(process.env.KILLS ?? 0)
const PANES = ['pane-a', 'pane-b', 'pane-c']

vi.setConfig({ testTimeout: (KILLS + 2) * 120_000 })

/** Starts the application anew whenever it is killed. */
async function startApplication(root: string) {
  const programs = await bundlePrograms({
    application: fileURLToPath(new URL('./test-application.ts', import.meta.url)),
  })
  let program: ChildProcess
  let ready: Promise<unknown>
  let lastId = 0
  const waiting = new Map<number, (answer: unknown) => void>()
  const start = () => {
    program = fork(programs.path('application'), [root, ...PANES])
    ready = once(program, 'message')
    program.on('message', ({ id, answer }: { id: number; answer: unknown }) => waiting.get(id)?.(answer))
  }
  start()
  onTestFinished(() => {
    program.kill('SIGKILL')
    programs.remove()
  })
  return {
    async kill() {
      await ready
      const ended = once(program, 'exit')
      program.kill('SIGKILL')
      await ended
      start()
      for (const answer of waiting.values()) answer(undefined)
    },
    /** Answers nothing when the application was killed meanwhile. */
    async ask<T>(paneId: string, command: string, body = {}): Promise<T | undefined> {
      for (let known: unknown; known !== ready; ) {
        known = ready
        await known
      }
      const id = ++lastId
      const answer = new Promise((resolve) => waiting.set(id, resolve))
      program.send({ id, paneId, command, body } satisfies Asked, () => {})
      return answer.finally(() => waiting.delete(id)) as Promise<T | undefined>
    },
  }
}

test.runIf(KILLS)('kills in the middle of releases lose nothing, and two panes never release at once', async () => {
  const main = testRepo({ 'a.txt': 'начало\n', 'draft.txt': 'было\n' })
  await trustFolder(main.root)
  main.write({ 'draft.txt': 'не дописа' })
  const app = await startApplication(main.root)
  let kills = 0
  let releasing = 0
  let released = 0
  /** how long a release takes on this machine */
  let usualMs = 1000
  const deploying = new Set<string>()
  const refusals: string[] = []
  const written = new Map<string, string>()

  async function work(paneId: string) {
    let place: string | undefined
    while (!place) place = await app.ask<string>(paneId, 'launch')
    const copy = folderAt(place)
    for (let at = 0; at < 2 || kills < KILLS; at++) {
      const [name, text] = [join(paneId, `${at}.txt`), `${paneId} ${at}`]
      written.set(name, text)
      if (at % 2) copy.write({ [name]: text })
      else copy.commit({ [name]: text })
      for (;;) {
        releasing++
        const asked = performance.now()
        const answer = await app.ask<ReleaseReply>(paneId, 'start', { note: text, waitMs: 5000 })
        releasing--
        if (answer?.code === 0) {
          released++
          usualMs = performance.now() - asked
          break
        }
        if (answer && answer.code !== 3) refusals.push(answer.text)
        await pause(50)
      }
      deploying.add(paneId)
      expect([...deploying]).toEqual([paneId])
      expect(main.read(name)).toBe(text)
      const head = main.head()
      await pause(Math.random() * usualMs)
      expect(main.head()).toBe(head)
      deploying.delete(paneId)
      while (!(await app.ask(paneId, 'done')));
    }
  }

  async function killer() {
    // Each hits another release, in whatever step that is.
    for (let before = -1; kills < KILLS; kills++) {
      while (releasing === 0 || released === before) await pause(5)
      await pause(Math.random() * usualMs)
      before = released
      await app.kill()
    }
  }
  await Promise.all([killer(), ...PANES.map(work)])

  expect(refusals).toEqual([])
  expect(Object.fromEntries([...written.keys()].map((name) => [name, main.read(name)]))).toEqual(
    Object.fromEntries(written),
  )
  expect(main.git('status', '--porcelain')).toBe(' M draft.txt')
  expect(main.read('draft.txt')).toBe('не дописа')
  expect(main.git('fsck', '--no-dangling')).toBe('')
})
