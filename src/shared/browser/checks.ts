// Saved checks of a site: steps that are repeated without a model.

import { isRecord } from '#shared/base'

/** An element, named as assistive programs name it. */
export interface CheckTarget {
  role: string
  name: string
}

export const CHECK_KEYS = [
  'Enter',
  'Escape',
  'Tab',
  'Shift+Tab',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Space',
  'Backspace',
  'Delete',
] as const

/** `input` names a slot: the user gives its text or file before each run. */
export type CheckStep =
  | { kind: 'navigate' | 'assertUrl'; url: string }
  | { kind: 'click' | 'hover'; target: CheckTarget }
  | { kind: 'type' | 'upload'; target: CheckTarget; input: string }
  | { kind: 'drag'; target: CheckTarget; destination: CheckTarget }
  | { kind: 'download'; target: CheckTarget; filename: string; sha256?: string }
  | { kind: 'key'; key: (typeof CHECK_KEYS)[number] }
  | { kind: 'scroll'; direction: 'up' | 'down' | 'left' | 'right'; amount: number }
  | { kind: 'assertText'; text: string }

export interface BrowserScenario {
  version: 1
  id: string
  title: string
  startUrl: string
  allowedOrigins: string[]
  viewport: { width: number; height: number; mobile: boolean }
  steps: CheckStep[]
}

export interface SavedBrowserScenario {
  scenario: BrowserScenario
  /** SHA-256 of the scenario's JSON text. */
  digest: string
  updatedAt: number
}

export interface BrowserCheckEvent {
  seq: number
  at: number
  /** −1 while the first page opens. */
  step: number
  state: 'running' | 'passed' | 'failed' | 'cancelled'
  message: string
  /** There is a picture of the step. */
  screenshot?: boolean
}

export interface BrowserCheckRun {
  id: string
  scenarioId: string
  title: string
  digest: string
  startedAt: number
  endedAt?: number
  state: 'running' | 'passed' | 'failed' | 'cancelled' | 'interrupted'
  events: BrowserCheckEvent[]
  /** How many steps that check something have passed. */
  assertions: number
}

export interface BrowserChecks {
  scenarios: SavedBrowserScenario[]
  /** Newest first. */
  runs: BrowserCheckRun[]
}

export interface BrowserCheckStart {
  /** A fresh UUID. */
  id: string
  scenarioId: string
  digest: string
  confirmed: boolean
  /** By slot. */
  inputs: Record<string, string>
  uploads: Record<string, string>
}

const MAX_TEXT = 4000
const INPUT_NAME = /^[A-Za-z][A-Za-z\d_]{0,39}$/
const FORBIDDEN_IN_NAMES = /[\\/<>:"|?*\u0000-\u001f]/
const DIRECTIONS = ['up', 'down', 'left', 'right'] as const
const ASSERTIONS: readonly CheckStep['kind'][] = ['assertText', 'assertUrl', 'download']

export const isAssertion = ({ kind }: CheckStep): boolean => ASSERTIONS.includes(kind)

function expect(holds: unknown, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal)
}

function checkText(value: unknown, label: string, most = MAX_TEXT): string {
  const isSound = typeof value === 'string' && value.trim() && value.length <= most && !value.includes('\0')
  expect(isSound, `Некорректно: ${label}`)
  return value as string
}

function checkUrl(value: unknown): URL {
  const text = checkText(value, 'URL')
  expect(URL.canParse(text), 'Адрес должен быть полным: https://… или http://…')
  const url = new URL(text)
  const isPlain = /^https?:$/.test(url.protocol) && !url.username && !url.password
  expect(isPlain, 'Разрешён только HTTP(S) без логина и пароля в URL')
  return url
}

function checkOrigins(value: unknown): string[] {
  expect(Array.isArray(value) && value.length >= 1 && value.length <= 30, 'Укажите разрешённые origin')
  const origins = (value as unknown[]).map((entry) => {
    const url = checkUrl(entry)
    expect(url.pathname === '/' && !url.search && !url.hash, 'Укажите origin без пути')
    return url.origin
  })
  return [...new Set(origins)]
}

function checkViewport(value: unknown): BrowserScenario['viewport'] {
  const { width, height, mobile } = isRecord(value) ? value : {}
  const fits = (size: unknown) => Number.isInteger(size) && Number(size) >= 240 && Number(size) <= 2560
  expect(fits(width) && fits(height) && typeof mobile === 'boolean', 'Viewport: 240–2560 px')
  return { width: Number(width), height: Number(height), mobile: mobile as boolean }
}

function checkTarget(value: unknown): CheckTarget {
  const { role, name } = isRecord(value) ? value : {}
  return { role: checkText(role, 'роль', 80), name: checkText(name, 'имя элемента', 500) }
}

function checkStep(value: unknown, checkAddress: (url: unknown) => string): CheckStep {
  expect(isRecord(value), 'Некорректный шаг')
  const kind = value.kind as CheckStep['kind']
  switch (kind) {
    case 'navigate':
    case 'assertUrl':
      return { kind, url: checkAddress(value.url) }
    case 'click':
    case 'hover':
      return { kind, target: checkTarget(value.target) }
    case 'drag':
      return { kind, target: checkTarget(value.target), destination: checkTarget(value.destination) }
    case 'type':
    case 'upload': {
      const target = checkTarget(value.target)
      const { input } = value
      expect(typeof input === 'string' && INPUT_NAME.test(input), 'Имя входного параметра: буквы, цифры, _')
      return { kind, target, input }
    }
    case 'download': {
      const target = checkTarget(value.target)
      const filename = checkText(value.filename, 'имя скачанного файла', 200)
      const { sha256 } = value
      const isSound = !FORBIDDEN_IN_NAMES.test(filename) && !/^\.\.?$/.test(filename)
      const isDigest = sha256 === undefined || (typeof sha256 === 'string' && /^[\da-f]{64}$/i.test(sha256))
      expect(isSound && isDigest, 'Некорректный файл или SHA256')
      return { kind, target, filename, ...(sha256 !== undefined && { sha256: String(sha256).toLowerCase() }) }
    }
    case 'key': {
      const key = CHECK_KEYS.find((known) => known === value.key)
      expect(key, 'Клавиша не поддерживается сценариями')
      return { kind, key }
    }
    case 'scroll': {
      const direction = DIRECTIONS.find((known) => known === value.direction)
      const amount = Number(value.amount)
      const isSound = direction && Number.isInteger(value.amount) && amount >= 1 && amount <= 5000
      expect(isSound, 'Некорректная прокрутка')
      return { kind, direction: direction!, amount }
    }
    case 'assertText':
      return { kind, text: checkText(value.text, 'ожидаемый текст', 2000) }
    default:
      throw new Error('Неизвестный шаг сценария')
  }
}

/** The scenario with its known fields only. Throws the first reason against it, in Russian. */
export function parseBrowserScenario(value: unknown): BrowserScenario {
  expect(isRecord(value), 'Нужен сценарий')
  const { id } = value
  expect(typeof id === 'string' && /^[\da-f-]{36}$/i.test(id), 'Некорректная версия или ID сценария')
  const title = checkText(value.title, 'название', 160)
  const startUrl = checkUrl(value.startUrl)
  const allowedOrigins = checkOrigins(value.allowedOrigins)
  const checkAllowed = (url: URL) => {
    expect(allowedOrigins.includes(url.origin), 'Адрес вне разрешённых origin')
    return url.href
  }
  const start = checkAllowed(startUrl)
  const viewport = checkViewport(value.viewport)
  const { steps } = value
  expect(Array.isArray(steps) && steps.length >= 1 && steps.length <= 100, 'Сценарий: от 1 до 100 шагов')
  const checked = (steps as unknown[]).map((step) => checkStep(step, (url) => checkAllowed(checkUrl(url))))
  expect(checked.some(isAssertion), 'Добавьте хотя бы одну проверку результата')
  return { version: 1, id, title, startUrl: start, allowedOrigins, viewport, steps: checked }
}
