// Whoever works in a virtual environment of his project has it active in his terminal, and the application has those variables when it
// was started there. In a worktree of the project they would lead each command to the user's code and packages.
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, dirname, join, relative } from 'node:path'
import { isInside } from '#shared/platform'
import { placeAround } from './place.ts'

type Env = Readonly<Record<string, string | undefined>>

const NAMES_FOLDERS = /^(?:path|virtual_env|conda_prefix)$/i

/** For commands in a worktree: those of the variables that lead to what it has a counterpart of, such as `.venv/bin`, changed to that. */
export async function activatedIn(folder: string, env: Env): Promise<Record<string, string>> {
  const place = await realpath(folder)
    .then(placeAround)
    .catch(() => undefined)
  const { top = '', gitDir = '', common = '' } = place ?? {}
  const project = dirname(common)
  // A repository of the whole home folder has the programs of all projects.
  if (gitDir === common || isInside(project, homedir())) return {}
  const counterpart = (path: string) => {
    const own = isInside(project, path, false) && !isInside(top, path) && join(top, relative(project, path))
    return own && existsSync(own) ? own : path
  }
  const led = Object.entries(env).flatMap(([name, value = '']) => {
    if (!NAMES_FOLDERS.test(name)) return []
    const changed = value.split(delimiter).map(counterpart).join(delimiter)
    return changed === value ? [] : [[name, changed]]
  })
  return Object.fromEntries(led)
}
