import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { pickEnv, platform } from '#shared/platform'
import { commandWords } from '#shared/programs/harness'
import { comparablePath } from '../paths.ts'

export type Env = Readonly<Record<string, string | undefined>>

const DEFAULT_PATHEXT = '.COM;.EXE;.BAT;.CMD'

/** The words of a configured command: the program, and what stands before every subcommand. */
export const splitCmd = (cmd: string): string[] => commandWords(cmd).filter(Boolean)

/** The path of a command's program; empty when there is none. */
export function findOnPath(cmd: string, env: Env): string {
  // The shell of a pane knows the home folder by this sign.
  const program = (splitCmd(cmd)[0] ?? 'opencode').replace(/^~(?=[\\/])/, () => homedir())
  if (/[\\/]/.test(program)) return existsSync(program) ? program : ''
  const extensions = (pickEnv(env, 'PATHEXT') ?? DEFAULT_PATHEXT).split(';').filter(Boolean)
  const endings = platform.isWindows ? [...extensions, ''] : ['']
  const folders = (pickEnv(env, 'PATH') ?? '').split(platform.isWindows ? ';' : ':').map((folder) => folder.trim())
  for (const folder of folders.filter(Boolean)) {
    const path = endings.map((ending) => join(folder, program + ending)).find((file) => existsSync(file))
    if (path) return path
  }
  return ''
}

/** Where OpenCode keeps its sessions with this environment. */
export function opencodeHome(env: Env): string {
  const data = env.XDG_DATA_HOME?.trim()
  return data ? join(data, 'opencode') : join(homedir(), '.local', 'share', 'opencode')
}

/** Where the user's own settings of OpenCode are with this environment. */
export const opencodeSettings = (env: Env): string =>
  env.OPENCODE_CONFIG_DIR || join(env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'opencode')

/** Whether two paths name one folder. */
export const samePath = (a: string, b: string): boolean =>
  a !== '' && b !== '' && comparablePath(a) === comparablePath(b)
