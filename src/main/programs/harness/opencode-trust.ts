import { homedir } from 'node:os'
import { untrustedSettings } from '#main/base/trust'
import { opencodeCliMajor } from '#main/programs/sessions'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { withDeadline } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import { asCommand, parseOpencodeCommand } from './opencode-command.ts'

/** Time to read the question. A pane that is restored while nobody sits there starts without an answer. */
const ANSWER_MS = 120_000

const WITHOUT_SETTINGS =
  'OpenCode работает без настроек проекта: доверие к папке не подтверждено. ' +
  'Чтобы подтвердить его, перезапустите YeltoCode.'
const NOT_STARTED =
  'OpenCode не запущен: версия 1 выполняет программы из папки проекта, а доверие к ней не подтверждено. ' +
  'Обновите OpenCode до версии 2 или перезапустите YeltoCode и ответьте «Доверяю».'

/**
 * OpenCode never asks whether the user trusts a project, and runs its plugins and servers at once. So we ask before its
 * pane starts. A command that the user has written himself is his own decision.
 */
export function createOpencodeTrust(trusts: Shell['trusts'], notePane: Terminals['notePane']): LaunchStage['run'] {
  const told = new Set<string>()

  return async ({ options, extras }) => {
    const { paneId, engineId, customCommand = '', cwd = homedir() } = options
    if (harnessOf(options) !== 'opencode') return
    const command = parseOpencodeCommand(customCommand, { trusted: engineId === 'opencode' })
    if (!command) return
    // Texts for its model alone are no reason to ask.
    if (!(await untrustedSettings(cwd, 'opencode'))?.hasPrograms) return
    if (await withDeadline(trusts(cwd, 'opencode'), ANSWER_MS, () => false)) return
    extras.env.OPENCODE_DISABLE_PROJECT_CONFIG = '1'
    // 1.x has a second loader of plugins, which no setting stops.
    const major = (await opencodeCliMajor(asCommand(command.bin))) ?? 1
    if (major < 2) return { refuse: NOT_STARTED }
    if (!told.has(paneId)) notePane(paneId, WITHOUT_SETTINGS)
    told.add(paneId)
  }
}
