import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { platform } from '#shared/platform'

/** By these a project names its version of Node.js, Python or Ruby. */
export const VERSION_FILES = [
  '.nvmrc',
  '.node-version',
  '.python-version',
  '.ruby-version',
  '.tool-versions',
  'mise.toml',
  '.mise.toml',
]

function namesVersion(folder: string): boolean {
  if (VERSION_FILES.some((name) => existsSync(join(folder, name)))) return true
  const above = dirname(folder)
  return above !== folder && namesVersion(above)
}

/**
 * The PATH for a project's commands, as the user's shell has it there. Nothing where that of this process will do: a shell
 * takes its time to start.
 */
export async function pathInProject(folder: string): Promise<string | undefined> {
  await platform.followNvm?.()
  return namesVersion(folder) ? platform.shellPath(folder) : undefined
}
