// Xcode keeps gigabytes of what it has built outside the project, in a folder for each path in which it has built.
import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { readOptional } from '#main/base/platform'
import { namesIn, onAnsweringDisks } from '#shared/platform'

const BUILT_FOR = /<key>WorkspacePath<\/key>\s*<string>([^<]+)</
/** Of a pane, a task or one of its checks. The copies of a team's roles lie beside their task's. A Swift package has no file. */
const COPY = /^(.*?)(?:-worktrees\/(?:p|t|check)-[\da-f]{12})+(?=\/|$)/

/** Nobody builds in a copy that is gone, and Xcode itself never removes these. */
export async function removeBuildsOfXcode(): Promise<void> {
  const builds = join(homedir(), 'Library', 'Developer', 'Xcode', 'DerivedData')
  for (const name of namesIn(builds)) {
    // Finder leaves a file of its own among the folders.
    const info = await readOptional(join(builds, name, 'info.plist')).catch(() => undefined)
    const [, builtFor = ''] = BUILT_FOR.exec(info ?? '') ?? []
    const [copy, project = ''] = COPY.exec(builtFor.replaceAll('&amp;', '&')) ?? []
    // Its disk may only be unplugged.
    if (!copy || (await onAnsweringDisks([{ root: project }])).length === 0) continue
    const isGone = !existsSync(copy) && existsSync(dirname(project))
    if (isGone) await rm(join(builds, name), { recursive: true, force: true })
  }
}
