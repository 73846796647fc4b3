// Whoever works in a virtual environment of his project has it active in his terminal, and the application has those variables when it
// was started there. In another worktree of the project they would lead each command to the user's code and packages.
import { existsSync } from 'node:fs'
import { realpath } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, isAbsolute, join, relative, resolve } from 'node:path'
import { isInside } from '#shared/platform'
import { editableWith } from './editable.ts'
import { listWorktrees } from './worktrees.ts'

type Env = Readonly<Record<string, string | undefined>>

/** Also `PYTHONPATH` and the like, which direnv sets for many a project. */
const NAMES_FOLDERS = /path$|^(?:virtual_env|conda_prefix|uv_project_environment)$/i

/** For commands in a worktree: those of the variables that lead to what it has a counterpart of, such as `.venv/bin`, changed to that. */
export async function activatedIn(folder: string, env: Env): Promise<Record<string, string>> {
  const { toplevel = '', items } = await listWorktrees(folder)
  const top = resolve(toplevel)
  const checkouts = items
    .map(({ path }) => resolve(path))
    // A repository of the whole home folder has the programs of all projects.
    .filter((path) => !isInside(path, homedir()))
    .sort((a, b) => b.length - a.length) // one may lie in another
  async function counterpart(path: string) {
    if (!isAbsolute(path)) return path
    // The user may have come to his project by a link.
    for (const place of [path, await realpath(path).catch(() => path)]) {
      const around = checkouts.find((checkout) => isInside(checkout, place))
      const own = around && around !== top && join(top, relative(around, place))
      if (own && existsSync(own)) return own
    }
    return path
  }
  const led: Record<string, string> = {}
  for (const [name, value = ''] of Object.entries(env)) {
    if (!NAMES_FOLDERS.test(name)) continue
    const changed = (await Promise.all(value.split(delimiter).map(counterpart))).join(delimiter)
    if (changed !== value) led[name] = changed
  }
  // An environment outside of the project, as those of Conda are, has none. But it may take the project's code from the user's folder.
  const editable = await editableWith({ ...env, ...led })
  const own = (await Promise.all(editable.map(counterpart))).filter((path, at) => path !== editable[at])
  const given = led.PYTHONPATH ?? env.PYTHONPATH
  if (own.length > 0) led.PYTHONPATH = [...own, ...(given ? [given] : [])].join(delimiter)
  return led
}
