// How the fields of the checks dialog become a scenario.

import type { BrowserCheckEvent, BrowserCheckRun, BrowserScenario, CheckStep, CheckTarget } from '#shared/browser'

export type StepKind = CheckStep['kind']

export const STEP_KINDS: Readonly<Record<StepKind, string>> = {
  click: 'Клик',
  hover: 'Наведение',
  type: 'Ввод параметра',
  upload: 'Загрузка файла',
  drag: 'Перетаскивание',
  download: 'Проверка скачивания',
  navigate: 'Переход',
  key: 'Клавиша',
  scroll: 'Прокрутка вниз',
  assertText: 'Проверить текст',
  assertUrl: 'Проверить точный URL',
}

export const RUN_STATE: Readonly<Record<BrowserCheckRun['state'], string>> = {
  running: 'идёт',
  passed: 'пройдена',
  failed: 'не пройдена',
  cancelled: 'остановлена',
  interrupted: 'прервана',
}

export const STEP_STATE: Readonly<Record<BrowserCheckEvent['state'], string>> = {
  running: 'выполняется',
  passed: 'ок',
  failed: 'ошибка',
  cancelled: 'отменён',
}

const WITH_TARGET: readonly StepKind[] = ['click', 'hover', 'type', 'upload', 'drag', 'download']
const WITHOUT_VALUE: readonly StepKind[] = ['click', 'hover', 'drag']
const SCROLL_PIXELS = 500

export const needsTarget = (kind: StepKind): boolean => WITH_TARGET.includes(kind)

/** The label of the value field; nothing for a step without a value. */
export function valueLabel(kind: StepKind): string | undefined {
  if (WITHOUT_VALUE.includes(kind)) return undefined
  if (kind === 'type' || kind === 'upload') return 'Имя параметра (например email; значение вводится перед запуском)'
  return kind === 'download' ? 'Ожидаемое имя файла' : 'Значение'
}

export interface StepDraft {
  kind: StepKind
  target?: CheckTarget
  destination?: CheckTarget
  value: string
}

/** Makes a step of a draft. The step's fields are judged only when the scenario is saved. */
export function addStep({ kind, target, destination, value }: StepDraft): CheckStep {
  if (needsTarget(kind) && !target) throw new Error('Выберите элемент из снимка страницы')
  if (kind === 'drag' && !destination) throw new Error('Выберите цель переноса')
  const fields = {
    click: { target },
    hover: { target },
    type: { target, input: value },
    upload: { target, input: value },
    drag: { target, destination },
    download: { target, filename: value },
    navigate: { url: value },
    key: { key: value },
    scroll: { direction: 'down', amount: Number(value) || SCROLL_PIXELS },
    assertText: { text: value },
    assertUrl: { url: value },
  }[kind]
  return { kind, ...fields } as CheckStep
}

export interface ScenarioDraft {
  id: string
  title: string
  startUrl: string
  /** One origin in a line. */
  origins: string
  mobile: boolean
  steps: readonly CheckStep[]
}

export function scenarioOf({ id, title, startUrl, origins, mobile, steps }: ScenarioDraft): unknown {
  if (!URL.canParse(startUrl)) throw new Error('Начальный URL должен быть полным адресом: https://… или http://…')
  const extra = origins.split('\n').map((line) => line.trim())
  return {
    version: 1,
    id,
    title,
    startUrl,
    steps,
    allowedOrigins: [...new Set([new URL(startUrl).origin, ...extra.filter(Boolean)])],
    viewport: mobile ? { width: 390, height: 844, mobile } : { width: 1280, height: 800, mobile },
  }
}

export const draftOf = ({ id, title, startUrl, allowedOrigins, viewport, steps }: BrowserScenario): ScenarioDraft => ({
  id,
  title,
  startUrl,
  steps,
  origins: allowedOrigins.join('\n'),
  mobile: viewport.mobile,
})

/** What the user gives before each run, in the order of first use. */
export function slotsOf(steps: readonly CheckStep[], kind: 'type' | 'upload'): string[] {
  return [...new Set(steps.flatMap((step) => (step.kind === kind ? [step.input] : [])))]
}

/** Elements that share role and name cannot be told apart later. */
export const isAmbiguous = (targets: readonly CheckTarget[], { role, name }: CheckTarget): boolean =>
  targets.filter((other) => other.role === role && other.name === name).length > 1
