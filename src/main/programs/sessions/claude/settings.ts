import { join } from 'node:path'
import { claudeHome, readForeignObject, readOptional } from '#main/base/platform'
import { placeOf } from '#main/base/trust'
import { objectOrEmpty, parsedOrNothing, plainJson } from '#shared/base'

type Settings = Record<string, unknown>

const OWN = '.claude/settings.local.json'

/** Claude Code doesn't take a file with comments or last commas, but what it forbids is to hold all the same. */
const read = async (file: string): Promise<Settings> =>
  objectOrEmpty(
    (await readForeignObject(file)) ?? parsedOrNothing(plainJson((await readOptional(file).catch(() => '')) ?? '')),
  )

/**
 * What Claude Code takes from a project when it works in this folder of it: what counts first comes first. What the user chooses
 * there in the program itself lies in the repository's main folder, and holds in its subfolders and worktrees.
 */
export async function claudeSettingsIn(folder: string): Promise<Settings[]> {
  const { project } = await placeOf(folder)
  return Promise.all([join(project, OWN), join(folder, OWN), join(folder, '.claude/settings.json')].map(read))
}

/** What the user has set in Claude Code, in the same order. `project`: a folder whose settings count too. */
export async function claudeSettingsFor(home = claudeHome(), project = ''): Promise<Settings[]> {
  return [...(project ? await claudeSettingsIn(project) : []), await read(join(home, 'settings.json'))]
}
