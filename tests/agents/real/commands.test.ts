import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { usersCommandEnv } from '#main/programs/sessions'
import { type RealPanes, startPanes } from './panes.ts'
import { configure, OPENCODE } from './turns.ts'

let panes: RealPanes
beforeEach(async () => {
  panes = await startPanes()
  configure(panes)
})
afterEach(() => panes.close())

test.each([
  [1, []],
  [2, ['--standalone']],
] as const)("OpenCode %i keeps its own folders, and its commands get the user's", async (major, flags) => {
  const own = { XDG_DATA_HOME: join(panes.home, 'data'), XDG_STATE_HOME: join(panes.home, 'state') }
  const commands = usersCommandEnv(Object.keys(own), { XDG_STATE_HOME: '/own' })
  const env = {
    ...process.env,
    ...own,
    ...commands?.env,
    PWD: panes.project,
    OPENCODE_CONFIG_CONTENT: JSON.stringify({ plugin: [commands?.plugin] }),
  }
  const prompt = 'спроси env > environment; ответь 42'
  const running = promisify(execFile)(OPENCODE[major], ['run', ...flags, prompt], { cwd: panes.project, env })
  running.child.stdin?.end()
  expect((await running).stdout).toContain('42')
  const told = readFileSync(join(panes.project, 'environment'), 'utf8')
  expect(told.match(/^(XDG_|YELTO_OC_).*/gm)).toEqual(['XDG_STATE_HOME=/own'])
  expect(readFileSync(join(own.XDG_DATA_HOME, 'opencode/opencode.db')).length).toBeGreaterThan(0)
})
