import { existsSync } from 'node:fs'
import { agentGitEnvironment, gitToTrust } from '#main/base/git'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { messageOf, withDeadline } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import { adoptTrust } from './claude-trust.ts'
import { PARTICIPANTS } from './instructions.ts'
import { originOf } from './pane-copy.ts'
import type { Registry } from './registry.ts'

/** Time to read the question. A pane that is restored while nobody sits there starts without an answer. */
const ANSWER_MS = 120_000

const WITHOUT_PROGRAMS =
  'Git в этом окне не запускает программы, которые называет .git проекта: доверие к папке не подтверждено. ' +
  'Чтобы подтвердить его, перезапустите YeltoCode.'

const NOT_STARTED =
  'Агент не запущен: неясно, какие программы называет .git проекта, а доверие к папке не подтверждено. ' +
  'Перезапустите YeltoCode и ответьте «Доверяю».'

export interface GitTrustDeps {
  registry: Registry
  trusts: Shell['trusts']
  notePane: Terminals['notePane']
}

/**
 * Agent programs ask git about the project as soon as they start, before their own question about trust or without any, and
 * git may run what the repository names. So the user is asked first; without his consent git stops where it would need that.
 */
export function createGitTrust({ registry, trusts, notePane }: GitTrustDeps): LaunchStage['run'] {
  return async ({ options, extras }) => {
    const harness = harnessOf(options)
    // A command that the user has written himself is his own decision.
    if (!harness || harness === 'generic' || !options.cwd) return
    await registry.loaded()
    await adoptTrust(registry.copies.values())
    const folder = existsSync(options.cwd) ? options.cwd : originOf(options.cwd)
    if (!existsSync(folder)) return
    const steps = PARTICIPANTS.has(options.agent) ? (['copy'] as const) : []
    if ((await gitToTrust(folder, steps)).length > 0) {
      if (await withDeadline(trusts(folder, undefined, { steps }), ANSWER_MS, () => false)) return
      if ((await gitToTrust(folder)).length > 0) notePane(options.paneId, WITHOUT_PROGRAMS)
    }
    try {
      Object.assign(extras.env, await agentGitEnvironment(folder))
    } catch (error) {
      return { refuse: `${NOT_STARTED} ${messageOf(error)}` }
    }
  }
}
