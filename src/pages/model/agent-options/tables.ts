import type { Option } from '#pages/kit/ui'
import type { AgentAccess } from '#shared/programs/chats'
import { harnessCaps, modelsFor } from '#shared/programs/harness'

const option = (value: string, label: string, title: string): Option => ({ value, label, title })

/** The first step leaves the choice to the program's own settings. */
export const EFFORTS: readonly Option[] = [
  option('', 'авто', 'Как в настройках приложения'),
  option('low', 'low', 'low — минимум рассуждений, максимум скорости'),
  option('medium', 'medium', 'medium — обычный режим'),
  option('high', 'high', 'high — думает дольше'),
  option('xhigh', 'xhigh', 'xhigh — очень долго думает'),
  option('max', 'max', 'max — предел'),
]

const ULTRA = option('ultra', 'ultra', 'ultra — сверх max (только codex)')
const CODEX_EFFORTS = [...EFFORTS, ULTRA]

export const effortsFor = (kind: string): readonly Option[] => (kind === 'codex' ? CODEX_EFFORTS : EFFORTS)

/** The place of a step; an unknown one counts as the automatic step. */
export const effortIndex = (value: string | undefined, steps: readonly Option[]): number =>
  Math.max(
    0,
    steps.findIndex((step) => step.value === (value ?? '')),
  )

const PERMISSION_MODES: readonly Option[] = [
  option('', 'авто', 'Как настроено в самом claude (permissions.defaultMode)'),
  option('default', 'спрашивать', 'default (manual) — подтверждение на каждое действие'),
  option('auto', 'авто-режим', 'auto — сам решает, что безопасно, остальное спрашивает'),
  option(
    'dontAsk',
    'не спрашивать',
    'dontAsk — не спрашивает: правки и команды, не разрешённые правилами заранее, отклоняет молча',
  ),
  option(
    'acceptEdits',
    'авто-правки',
    'acceptEdits — правит и удаляет файлы в папке проекта без вопросов, об остальном спрашивает',
  ),
  option('plan', 'план', 'plan — только исследует и планирует, ничего не меняет'),
  {
    ...option(
      'bypassPermissions',
      'без спроса',
      'bypassPermissions — агент не спрашивает НИ О ЧЁМ, включая удаление файлов и запуск команд',
    ),
    danger: true,
  },
]

/** Codex asks by the place that it wants to change, whether by an edit or by a command. */
const CODEX_EDITS = 'Правки и команды в рабочих папках — без вопросов. Спрашивает, когда нужны сеть или другие папки'

const CODEX_MODES: Readonly<Record<string, string>> = {
  default: 'Читает сам, на правки и команды спрашивает',
  acceptEdits: CODEX_EDITS,
  plan: 'Исследует и планирует, изменить что-то может только с вашего разрешения',
}

/** The modes of a program's panes, in its own terms. */
export function permissionModesFor(program: string): readonly Option[] {
  const { label, permissionModes } = harnessCaps(program)
  const own: typeof CODEX_MODES = program === 'codex' ? CODEX_MODES : {}
  return PERMISSION_MODES.filter(({ value }) => value === '' || permissionModes.includes(value)).map((mode) => {
    const title = mode.value === '' && program !== 'claude' ? `Как настроено в самом ${label}` : own[mode.value]
    return title ? { ...mode, title } : mode
  })
}

interface AccessTexts {
  /** What a teammate does by itself. */
  hint: string
  /** What it can't do while nobody is there to answer; nothing for one that never asks. */
  unattended?: string
}

const FOR_ABSENCE = 'Для работы без вас выберите в настройках агента доступ «Полный».'

const ACCESS: Readonly<Record<AgentAccess, AccessTexts>> = {
  read: {
    hint: 'Смотрит файлы, ничего не меняет',
    unattended: `Перед командами агент спрашивает разрешения. Если ответить некому, он их не выполнит. ${FOR_ABSENCE}`,
  },
  edits: {
    hint: 'Правит и удаляет файлы в своих папках, о командах спрашивает',
    unattended: `Перед командами и выходом в сеть агент спрашивает разрешения. Если ответить некому, он обойдётся без них. ${FOR_ABSENCE}`,
  },
  full: { hint: 'Файлы и команды без вопросов' },
}

const CODEX_ACCESS: typeof ACCESS = {
  ...ACCESS,
  read: { hint: ACCESS.read.hint },
  edits: {
    hint: CODEX_EDITS,
    unattended: `Когда агенту нужны сеть или другие папки, он спрашивает разрешения. Если ответить некому, он обойдётся без них. ${FOR_ABSENCE}`,
  },
}

/** Only Claude Code decides by itself on the way to a plan whether it goes on the web. */
const OPENCODE_ACCESS: typeof ACCESS = { ...ACCESS, read: { ...ACCESS.edits, hint: ACCESS.read.hint } }

const OWN_ACCESS: Readonly<Record<string, typeof ACCESS>> = { codex: CODEX_ACCESS, opencode: OPENCODE_ACCESS }

export const accessTexts = (program: string, access: AgentAccess): AccessTexts =>
  (OWN_ACCESS[program] ?? ACCESS)[access]

const labelIn = (options: readonly Option[], value: string | undefined): string =>
  value ? (options.find((known) => known.value === value)?.label ?? value) : ''

export const modelLabel = (kind: string, value: string | undefined): string => labelIn(modelsFor(kind), value)

export const permissionModeLabel = (value: string | undefined): string => labelIn(PERMISSION_MODES, value)
