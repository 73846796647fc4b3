import { existsSync } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJsonObject, reviseForeignText } from '#main/base/platform'
import type { InstallScope } from '#shared/library/items'
import { PRIVATE_FILE, readWithBackup, writeJsonAtomic } from '#shared/platform'
import type { ClaudeRun } from '../claude-program.ts'
import { removeServerArgs } from '../recipe.ts'
import { configuredServer, memberOf, sameMcpServer, serversFile } from './server-config.ts'

export interface ServerPlace {
  name: string
  scope: InstallScope
  cwd?: string
}

export interface Replacement {
  old: Record<string, unknown>
  /** The command that adds the new one. */
  add: readonly string[]
  /** The user may stop it. */
  run(args: readonly string[]): Promise<ClaudeRun>
}

interface Kept extends ServerPlace {
  server: Record<string, unknown>
}

/**
 * Puts a server in the place of another one of the same name, which is the user's until the new one stands: its record
 * is kept in `folder` meanwhile, where it also survives the end of the application.
 */
export async function replaceServer(
  folder: string,
  { name, scope, cwd }: ServerPlace,
  { old, add, run }: Replacement,
): Promise<ClaudeRun> {
  const note = join(folder, `${process.pid}-${Date.now()}.json`)
  await writeJsonAtomic(note, { name, scope, cwd, server: old } satisfies Kept, { backup: false, mode: PRIVATE_FILE })
  const removed = await run(removeServerArgs(name, scope))
  const outcome = removed.code === 0 ? await run(add) : removed
  if (outcome.code !== 0 && !(await putBack({ name, scope, cwd, server: old }))) {
    const where = `Прежний сервер «${name}» не удалось вернуть. Его запись сохранена в ${note}`
    return { ...outcome, stderr: `${outcome.stderr}\n${where}` }
  }
  await rm(note, { force: true })
  return outcome
}

/** Not by Claude Code: the server may hold keys, and every user of the computer can read a command line. */
async function putBack({ name, scope, cwd, server }: Kept): Promise<boolean> {
  try {
    await reviseForeignText(serversFile(scope, cwd), (text) => {
      const config = text.trim() ? parseJsonObject(text) : {}
      const servers = memberOf(config, 'mcpServers')
      if (sameMcpServer(memberOf(servers, name), server)) return text
      // Claude Code may have written the new one before it was stopped.
      return `${JSON.stringify({ ...config, mcpServers: { ...servers, [name]: server } }, null, 2)}\n`
    })
    return true
  } catch (error) {
    console.error('[library] прежний сервер не возвращён:', error)
    return false
  }
}

/** Gives back the servers whose replacement was cut off. */
export async function restoreServers(folder: string): Promise<void> {
  for (const file of await readdir(folder).catch(() => [])) {
    const note = join(folder, file)
    const { value } = await readWithBackup<Kept>(note)
    if (!value?.name) continue
    // The project may lie on a disk that is not there now; writing would make its folder anew.
    if (value.cwd && !existsSync(value.cwd)) continue
    // By now a server of that name is one that the user wanted.
    const isTaken = await configuredServer(value.name, value.scope, value.cwd)
    if (isTaken || (await putBack(value))) await rm(note, { force: true })
  }
}
