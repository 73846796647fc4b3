import { folderOutsideProjects, pathOutsideProjects } from '#main/base/platform'
import { isTrusted } from '#main/base/trust'
import type { LaunchStage } from '#main/programs/terminals'
import { harnessOf } from '#shared/programs/harness'

/** In a project that is not trusted an agent program and the user's own servers are those that he has everywhere else. */
export const keepFromProject: LaunchStage['run'] = async ({ options, extras }) => {
  const harness = harnessOf(options)
  if (!harness || harness === 'generic' || (await isTrusted(options.cwd))) return
  const [elsewhere, path] = await Promise.all([folderOutsideProjects(), pathOutsideProjects()])
  extras.untrusted = { elsewhere, path }
}
