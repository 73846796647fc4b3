import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { opencodeProfileEnv } from '#main/base/platform'
import { createFirstStarts } from '../first-starts.ts'
import { findOnPath, opencodeHome } from './command.ts'
import { removeLeftLocks } from './left-locks.ts'
import { findOpencode } from './program.ts'
import { IO_TIMEOUT_MS } from './run.ts'

const firstStart = createFirstStarts('opencode')

/** Before OpenCode 1.x starts in a pane. It changes the tables of its store when a new version starts. */
export async function prepareOpencodeStore(cmd: string): Promise<void> {
  const env = { ...process.env, ...opencodeProfileEnv() }
  const home = opencodeHome(env)
  await removeLeftLocks(env)
  return firstStart({
    path: findOnPath(cmd, env),
    home,
    hasStore: () => existsSync(join(home, 'opencode.db')),
    async prepare() {
      const opencode = await findOpencode({ cmd, cwd: homedir(), env: {}, home })
      const answer = await opencode?.run(['session', 'list'], ['--version'], IO_TIMEOUT_MS)
      return answer?.code === 0
    },
  })
}
