import type { IconName } from '#pages/kit/icons'
import { modelLabel } from '#pages/model/agent-options'
import type { PaneRuntime } from '#pages/model/pane-runtime'
import { HARNESS_CAPS, harnessOf, type ProgramWith, programsWith } from '#shared/programs/harness'
import type { Pane } from '#shared/window/state'

export interface Program {
  id: ProgramWith<'inMenus'>
  label: string
  icon: IconName
  /** Model and effort can be chosen from here. */
  model: boolean
}

/** The programs that can be set up from a pane's menu. */
export const PROGRAMS = programsWith('inMenus').map((id): Program => {
  const { short: label, icon, model } = HARNESS_CAPS[id]
  return { id, label, icon, model }
})

/** The program of a pane that can be set up; nothing for shells and other commands. */
export function programOf(pane: Pane): Program | undefined {
  const harness = harnessOf(pane)
  return harness && PROGRAMS.find(({ id }) => id === harness)
}

const FULL_RIGHTS = 'bypassPermissions'

/** Program, model and effort as short as they fit beside a menu entry. */
export function agentLabel(pane: Pane, program: Program): string {
  if (!program.model) return program.id + (pane.permissionMode === FULL_RIGHTS ? ' · без спроса' : '')
  const model = modelLabel(pane.agent, pane.model)
  return [program.label.toLowerCase(), model.toLowerCase(), pane.effort].filter(Boolean).join('·')
}

/** `running`: what the program was started with, when that is not what the pane is set to. */
export function agentTooltip(pane: Pane, program: Program, running: PaneRuntime | undefined): string {
  if (!program.model) {
    const rights = pane.permissionMode === FULL_RIGHTS ? 'режим «без спроса» (--auto)' : 'права по умолчанию'
    return `${program.label}: ${rights}\nКлик — перенести беседу, режим прав, перезапуск`
  }
  const modelOf = ({ model }: PaneRuntime) => model && modelLabel(pane.agent, model)
  const started = running && ([modelOf(running), running.effort].filter(Boolean).join('·') || 'авто')
  return [
    `${program.label}: модель ${modelOf(pane) || 'авто'}, усилия ${pane.effort || 'авто'}`,
    ...(started ? [`⚡ Сейчас запущено: ${started} — примените перезапуском`] : []),
    'Клик — выбрать модель и усилия',
  ].join('\n')
}
