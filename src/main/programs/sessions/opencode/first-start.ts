import { existsSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { opencodeProfileEnv } from '#main/base/platform'
import { findOnPath, opencodeHome } from './command.ts'
import { openNotes } from './notes.ts'
import { findOpencode } from './program.ts'
import { IO_TIMEOUT_MS } from './run.ts'

function changedAt(file: string): number {
  try {
    return statSync(file).ctimeMs
  } catch {
    return 0 // it is not there
  }
}

/**
 * By store: the program that has prepared it. The store's own time tells nothing: a program from before the update may
 * still run in a pane and write to it.
 */
const preparedBy = openNotes('prepared')
/** What this process has done about it. */
const preparations = new Map<string, Promise<unknown>>()

async function prepare(cmd: string, home: string, program: string): Promise<void> {
  if (existsSync(join(home, 'opencode.db')) && preparedBy.get(home) === program) return
  const opencode = await findOpencode({ cmd, cwd: homedir(), env: {}, home })
  const answer = await opencode?.run(['session', 'list'], ['--version'], IO_TIMEOUT_MS)
  if (answer?.code === 0) preparedBy.set(home, program)
}

/**
 * A new version of OpenCode 1.x changes the tables of its store when it starts. Several at once, such as the panes of a
 * workspace, fail over each other's changes, so a run that does nothing else comes first.
 */
export async function prepareOpencodeStore(cmd: string): Promise<void> {
  const env = { ...process.env, ...opencodeProfileEnv() }
  const home = opencodeHome(env)
  const path = findOnPath(cmd, env)
  const program = `${path}|${changedAt(path)}`
  const key = `${program}|${home}`
  if (!preparations.has(key)) {
    const preparing = prepare(cmd, home, program).catch((error) =>
      console.warn('[opencode] хранилище не подготовлено:', error),
    )
    preparations.set(key, preparing)
  }
  await preparations.get(key)
}
