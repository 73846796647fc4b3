import { statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { opencodeProfileEnv } from '#main/base/platform'
import { findOnPath, opencodeHome } from './command.ts'
import { findOpencode } from './program.ts'

function changedAt(file: string, time: 'ctimeMs' | 'mtimeMs'): number {
  try {
    return statSync(file)[time]
  } catch {
    return 0 // it is not there
  }
}

const prepared = new Map<string, Promise<unknown>>()

/**
 * A new version of OpenCode 1.x changes the tables of its store when it starts. Several at once, such as the panes of a
 * workspace, fail over each other's changes, so a run that does nothing else comes first.
 */
export async function prepareOpencodeStore(cmd: string): Promise<void> {
  const env = { ...process.env, ...opencodeProfileEnv() }
  const home = opencodeHome(env)
  const program = findOnPath(cmd, env)
  const installedAt = changedAt(program, 'ctimeMs')
  const key = [program, installedAt, home].join('|')
  if (!prepared.has(key)) {
    const writtenAt = Math.max(...['', '-wal'].map((part) => changedAt(join(home, `opencode.db${part}`), 'mtimeMs')))
    if (writtenAt > installedAt) return
    const preparing = findOpencode({ cmd, cwd: homedir(), env: {}, home })
      .then((opencode) => opencode?.run(['session', 'list'], ['--version']))
      .catch((error) => console.warn('[opencode] хранилище не подготовлено:', error))
    prepared.set(key, preparing)
  }
  await prepared.get(key)
}
