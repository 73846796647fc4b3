import { objectOrEmpty, onlyTexts, textOnly } from '#shared/base'
import type { BrowserRunRequest } from '#shared/browser'

const MAX = { goal: 4000, steps: 24, step: 600, inputs: 16, label: 100, value: 2000, sign: 2000, origins: 20 }
const STEPS = { least: 1, most: 60 }
const TIME_MS = { least: 1000, most: 300_000 }
/** What a field with such a name takes is the human's to type. */
const SECRET_LABEL = /password|пароль|token|secret|api[ _-]?key/i

export type CheckedRunRequest = BrowserRunRequest &
  Required<Pick<BrowserRunRequest, 'inputs' | 'maxSteps' | 'timeoutMs'>>

function refuse(reason: string): never {
  throw new Error(reason)
}

function stepsOf(value: unknown): string[] | undefined {
  if (value === undefined || value === null) return undefined
  const steps = onlyTexts(value).map((step) => step.trim())
  const whole = Array.isArray(value) && steps.length === value.length
  if (!whole || steps.length < 1 || steps.length > MAX.steps || steps.some((step) => !step || step.length > MAX.step)) {
    refuse('План: от 1 до 24 коротких команд, до 600 символов каждая')
  }
  return steps
}

function inputsOf(value: unknown): Record<string, string> {
  if (value === undefined || value === null) return {}
  if (typeof value !== 'object' || Array.isArray(value)) refuse('Некорректные данные для полей')
  const entries = Object.entries(value)
  if (entries.length > MAX.inputs) refuse('Не более 16 значений для полей')
  for (const [label, text] of entries) {
    const named = label.trim() !== '' && label.length <= MAX.label && !SECRET_LABEL.test(label)
    if (!named || typeof text !== 'string' || text === '' || text.length > MAX.value) {
      refuse('Данные для полей: непустые подписи и значения, без паролей и ключей')
    }
  }
  return Object.fromEntries(entries)
}

function signOf(value: unknown): string | undefined {
  if (value === undefined || value === null || value === '') return undefined
  const sign = textOnly(value)
  return sign !== undefined && sign.length <= MAX.sign ? sign : refuse('Некорректный признак готовности')
}

function originsOf(value: unknown): string[] | undefined {
  if (value === undefined || value === null) return undefined
  if (!Array.isArray(value) || value.length > MAX.origins) refuse('Не более 20 разрешённых сайтов')
  return value.map((site) => {
    const url = URL.canParse(String(site)) ? new URL(String(site)) : undefined
    const bare = url && /^https?:$/.test(url.protocol) && `${url.origin}/` === url.href
    return bare ? url.origin : refuse('Укажите origin сайта без пути')
  })
}

const within = (value: unknown, { least, most }: typeof STEPS): number => {
  const number = value ?? most
  return Number.isInteger(number) && Number(number) >= least && Number(number) <= most
    ? Number(number)
    : refuse('Лимит: 1–60 шагов, 1–300 секунд')
}

/** What a page or an agent asks for; throws the reason when it cannot be done. */
export function checkRunRequest(value: unknown): CheckedRunRequest {
  const given = objectOrEmpty(value)
  const goal = textOnly(given.goal)?.trim() ?? refuse('Укажите задачу')
  if (goal.length < 1 || goal.length > MAX.goal) refuse('Задача: от 1 до 4000 символов')
  return {
    goal,
    steps: stepsOf(given.steps),
    inputs: inputsOf(given.inputs),
    expectedText: signOf(given.expectedText),
    expectedUrl: signOf(given.expectedUrl),
    allowedOrigins: originsOf(given.allowedOrigins),
    maxSteps: within(given.maxSteps, STEPS),
    timeoutMs: within(given.timeoutMs, TIME_MS),
  }
}
