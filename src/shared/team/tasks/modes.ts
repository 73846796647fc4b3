import { isModelName } from '#shared/programs/harness'

interface ModeRow {
  label: string
  /** An analysis: no commands, no private files, no checks and no merge, and the copy must stay as it was. */
  readOnly: boolean
  /** Opens every prompt of the task. */
  instruction: string
}

/** In the order of the menus. */
export const TASK_MODES = {
  agent: {
    label: 'Агент',
    readOnly: false,
    instruction: 'Implement the requested result. Explain what you changed and why.',
  },
  interview: {
    label: 'Опрос',
    readOnly: true,
    instruction:
      'Clarify the requirements with the user: ask focused questions with the question tool. Do not implement anything. Finish with the confirmed requirements and the choices that are still open.',
  },
  plan: {
    label: 'План',
    readOnly: true,
    instruction:
      'Inspect the project and produce an actionable implementation plan with dependencies, risks and acceptance checks. Do not implement anything.',
  },
  question: {
    label: 'Вопрос',
    readOnly: true,
    instruction:
      'Answer the question with evidence from the project, citing file paths and lines. Do not implement anything.',
  },
  review: {
    label: 'Ревью',
    readOnly: true,
    instruction:
      'Review the code for concrete defects and regressions. For each, report its severity, file and line, the evidence and a suggested correction. Do not edit any file.',
  },
  debug: {
    label: 'Поиск бага',
    readOnly: true,
    instruction:
      'Diagnose the reported defect from the code and the existing evidence, and keep proven causes apart from hypotheses. Propose how to verify and fix it. Do not run commands and do not implement the fix.',
  },
  tests: {
    label: 'Тесты',
    readOnly: false,
    instruction:
      "Add meaningful regression tests for the requested behaviour, following the project's test conventions. Never weaken assertions or production behaviour to make tests pass.",
  },
  check: {
    label: 'Проверка',
    readOnly: false,
    instruction:
      'Verify the requested result in this isolated copy: run the approved checks and report evidence and failures. Change production code only when the user explicitly asked for a correction.',
  },
} as const satisfies Record<string, ModeRow>

export type TaskMode = keyof typeof TASK_MODES

const isMode = (value: unknown): value is TaskMode => typeof value === 'string' && Object.hasOwn(TASK_MODES, value)

/** `agent` when no mode was named. */
export function taskMode(value: unknown): TaskMode {
  if (value === undefined || value === null) return 'agent'
  if (!isMode(value)) throw new Error('Неизвестный режим задачи')
  return value
}

export const taskIsReadOnly = (mode: TaskMode): boolean => TASK_MODES[mode].readOnly

export function taskModel(value: unknown): string | undefined {
  if (value === undefined || value === null || value === '') return undefined
  if (!isModelName(value)) throw new Error('Некорректный идентификатор модели')
  return value
}

/** How several tasks work on one goal. */
export const TEAM_MODES = ['swarm', 'fusion', 'orchestrator'] as const
export type TeamMode = (typeof TEAM_MODES)[number]
