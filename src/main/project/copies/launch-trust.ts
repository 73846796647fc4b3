import { homedir } from 'node:os'
import { agentGitEnvironment, broughtPackages, gitToTrust, type OwnStep, originOf } from '#main/base/git'
import { foldersOfAnswer, untrustedSettings } from '#main/base/trust'
import { type Harness, opencodeCommandOf } from '#main/programs/harness'
import { opencodeCliMajor } from '#main/programs/sessions'
import type { LaunchStage, SpawnOptions, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { messageOf, withDeadline } from '#shared/base'
import { isThere, pathKey } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import { adoptTrust } from './claude-trust.ts'
import type { Registry } from './registry.ts'

/** Time to read the question. A pane that is restored while nobody sits there starts without an answer. */
const ANSWER_MS = 120_000

const HOW_TO_TRUST = 'Чтобы подтвердить его, перезапустите эту панель и ответьте «Доверяю».'
const WITHOUT_PROGRAMS = `Git в этом окне не запускает программы, которые называет .git проекта: доверие к папке не подтверждено. ${HOW_TO_TRUST}`
const WITHOUT_SETTINGS = `OpenCode работает без настроек проекта: доверие к папке не подтверждено. ${HOW_TO_TRUST}`
const NOT_CLEAR = `Агент не запущен: неясно, какие программы называет .git проекта, а доверие к папке не подтверждено. ${HOW_TO_TRUST}`
/** Nobody reads it: another start has taken its place, or the pane is gone. */
const CALLED_OFF = 'Запуск отменён.'
const NOT_FOR_FIRST =
  'OpenCode не запущен: версия 1 выполняет программы из папки проекта, а доверие к ней не подтверждено. ' +
  `${HOW_TO_TRUST} Или обновите OpenCode до версии 2.`

export interface LaunchTrustDeps {
  registry: Registry
  trusts: Shell['trusts']
  terminals: Pick<Terminals, 'on' | 'notePane'>
  askedBeforeStart: Harness['askedBeforeStart']
  /** What the application will do in the project's repository for the pane's agent. */
  stepsFor(options: SpawnOptions): readonly OwnStep[]
}

/**
 * Asks the user whether he trusts the project, once for all that a launch needs. Agent programs ask git about the project as
 * soon as they start, before their own question about trust, and git may run what the repository names. OpenCode never asks,
 * and runs the project's plugins and servers at once. Without his consent git stops where it would need such a program, and
 * OpenCode starts without the project's settings.
 */
export function createLaunchTrust(deps: LaunchTrustDeps): LaunchStage['run'] {
  const { registry, trusts, terminals, askedBeforeStart, stepsFor } = deps
  const waiting = new Map<string, AbortController>()
  terminals.on('removed', (paneId) => waiting.get(paneId)?.abort())

  /** Of no other project: its disk may be away, and would hold up this launch. */
  async function copiesOfProject(folder: string) {
    await registry.loaded()
    const folders = new Set((await foldersOfAnswer(folder)).map(pathKey))
    return [...registry.copies.values()].filter(({ repo }) => folders.has(pathKey(repo)))
  }

  /** Answers nothing when the start was called off meanwhile. */
  async function ask(
    options: SpawnOptions,
    folder: string,
    steps: readonly OwnStep[],
    packages: readonly string[],
  ): Promise<boolean | undefined> {
    const { paneId, byUser } = options
    const close = new AbortController()
    waiting.set(paneId, close)
    let answered = () => {}
    const asked = (question: string) => {
      answered = askedBeforeStart(options, question)
    }
    const program = opencodeCommandOf(options) ? 'opencode' : undefined
    try {
      const answer = trusts(folder, program, {
        steps,
        asked,
        signal: close.signal,
        again: byUser,
        more: async () => packages,
      })
      const agreed = (await withDeadline(answer, ANSWER_MS, () => false)) === true
      return close.signal.aborted ? undefined : agreed
    } finally {
      answered()
      if (waiting.get(paneId) === close) waiting.delete(paneId)
    }
  }

  return async ({ options, extras }) => {
    // The start before this one was called off, and its program may be another.
    waiting.get(options.paneId)?.abort()
    const harness = harnessOf(options)
    // A command that the user has written himself is his own decision.
    if (!harness || harness === 'generic') return
    const cwd = options.cwd || homedir()
    const folder = (await isThere(cwd)) ? cwd : originOf(cwd)
    if (!(await isThere(folder))) return
    await adoptTrust(await copiesOfProject(folder))

    const opencode = opencodeCommandOf(options)
    const packages = opencode ? await broughtPackages(folder) : []
    // Texts for its model alone are no reason to ask.
    const bringsPrograms = async () =>
      opencode !== undefined && (await untrustedSettings(folder, 'opencode', packages))?.hasPrograms === true
    const steps = stepsFor(options)
    const isNeeded = (await gitToTrust(folder, steps)).length > 0 || (await bringsPrograms())
    const agreed = isNeeded && (await ask(options, folder, steps, packages))
    if (agreed) return
    if (agreed === undefined) return { refuse: CALLED_OFF }

    try {
      Object.assign(extras.env, await agentGitEnvironment(folder))
    } catch (error) {
      return { refuse: `${NOT_CLEAR} ${messageOf(error)}` }
    }
    if (opencode && (await bringsPrograms())) {
      extras.env.OPENCODE_DISABLE_PROJECT_CONFIG = '1'
      // 1.x has a second loader of plugins, which no setting stops.
      if (((await opencodeCliMajor(opencode)) ?? 1) < 2) return { refuse: NOT_FOR_FIRST }
      terminals.notePane(options.paneId, WITHOUT_SETTINGS)
    } else if ((await gitToTrust(folder)).length > 0) terminals.notePane(options.paneId, WITHOUT_PROGRAMS)
  }
}
