import { type ProgramWith, programCan, programsWith } from './caps.ts'

/** A program that can tell which models it has. */
export type ModelProvider = ProgramWith<'model'>

export const MODEL_PROVIDERS = programsWith('model')

export const isModelProvider = (value: unknown): value is ModelProvider => programCan(value, 'model')

/**
 * Any name that a vendor gives: some have a version behind "@", an ARN is long. It is one word that no program takes for
 * an option and every shell keeps whole between quotes.
 */
const MODEL_NAME = /^(?!-)[^\s\p{Cc}"]{1,200}$/u

export const isModelName = (value: unknown): value is string => typeof value === 'string' && MODEL_NAME.test(value)

/** One choice of a model picker. */
export interface ModelOption {
  /** What the program is given; empty for its own default. */
  value: string
  label: string
  title: string
}

/** What is known of the models that a program has. */
export interface ModelCatalog {
  models: readonly ModelOption[]
  /** asked of the program, kept from an earlier time, or built in */
  source: 'cli' | 'cache' | 'fallback'
  /** when the program last answered */
  updatedAt?: number
  /** when it was last asked */
  checkedAt: number
  error?: string
}

const BUILT_IN: Readonly<Record<ModelProvider, readonly [ModelOption, ...ModelOption[]]>> = {
  claude: [
    { value: '', label: 'авто', title: 'Модель по умолчанию Claude Code' },
    { value: 'haiku', label: 'Haiku', title: 'Текущая Haiku в Claude Code' },
    { value: 'sonnet', label: 'Sonnet', title: 'Текущая Sonnet в Claude Code' },
    { value: 'opus', label: 'Opus', title: 'Текущая Opus в Claude Code' },
  ],
  codex: [{ value: '', label: 'авто', title: 'Модель по умолчанию Codex' }],
}
const NO_MODELS: readonly ModelOption[] = []

/** What is offered while a program hasn't told its own list; for a program without models always the same, empty one. */
export const modelsFor = (kind: string): readonly ModelOption[] => (isModelProvider(kind) ? BUILT_IN[kind] : NO_MODELS)

export const defaultModel = (provider: ModelProvider): ModelOption => BUILT_IN[provider][0]
