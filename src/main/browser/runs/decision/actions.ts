import { SCROLL_DIRECTIONS, type ScrollDirection } from '#main/browser/automation'
import { objectIn, oneOf, textOnly } from '#shared/base'

/** What can be done next. `input` is the label of one of the user's values: the model need not copy it. */
export type Action =
  | { action: 'click'; ref: string }
  | { action: 'fill'; ref: string; text?: string; input?: string; submit: boolean }
  | { action: 'key'; key: string }
  | { action: 'scroll'; direction: ScrollDirection }
  | { action: 'open'; url: string }
  | { action: 'wait' }
  | { action: 'done'; answer: string }
  | { action: 'stuck'; reason: string }

export interface Decision {
  next: Action
  /** From 0 to 1. */
  confidence: number
}

export const ACTIONS_HELP = `{"action":"click","ref":"e12"} — нажать на элемент
{"action":"fill","ref":"e12","text":"слова","submit":true} — заполнить поле, список или флажок; submit — затем нажать Enter
{"action":"fill","ref":"e12","input":"Имя"} — заполнить поле данными пользователя с этой подписью
{"action":"key","key":"Escape"} — нажать клавишу
{"action":"scroll","direction":"down"} — прокрутить страницу: up, down, left или right
{"action":"open","url":"https://…"} — открыть адрес
{"action":"wait"} — подождать, пока страница загрузится
{"action":"done","answer":"итог одной фразой"} — задача выполнена, и это видно на странице
{"action":"stuck","reason":"что мешает"} — нужен вход в аккаунт, капча, пароль, оплата или решение человека`

function actionOf(given: Record<string, unknown>): Action | undefined {
  const ref = textOnly(given.ref)
  const text = textOnly(given.text)
  const input = textOnly(given.input)
  const key = textOnly(given.key)
  const url = textOnly(given.url)
  switch (given.action) {
    case 'click':
      return ref ? { action: 'click', ref } : undefined
    case 'fill':
      if (!ref || (text === undefined && input === undefined)) return undefined
      return { action: 'fill', ref, text, input, submit: given.submit === true }
    case 'key':
      return key ? { action: 'key', key } : undefined
    case 'scroll':
      return { action: 'scroll', direction: oneOf(SCROLL_DIRECTIONS, 'down')(given.direction) }
    case 'open':
      return url ? { action: 'open', url } : undefined
    case 'wait':
      return { action: 'wait' }
    case 'done':
      return { action: 'done', answer: textOnly(given.answer) ?? '' }
    case 'stuck':
      return { action: 'stuck', reason: textOnly(given.reason) ?? '' }
    default:
      return undefined
  }
}

/** Undefined for an answer that names no possible action. */
export function readDecision(text: string): Decision | undefined {
  const given = objectIn(text)
  const next = given && actionOf(given)
  if (!next) return undefined
  const { confidence } = given
  return { next, confidence: typeof confidence === 'number' ? Math.min(1, Math.max(0, confidence)) : 1 }
}

const SHOWN_LENGTH = 80

/** For the list of steps that the user reads. The values of his fields are not in it. */
export function describeAction(next: Action, nameOf: (ref: string) => string): string {
  switch (next.action) {
    case 'click':
      return `Нажать ${nameOf(next.ref)}`
    case 'fill':
      return `Заполнить ${nameOf(next.ref)}${next.text === undefined ? '' : `: ${next.text.slice(0, SHOWN_LENGTH)}`}`
    case 'key':
      return `Клавиша ${next.key}`
    case 'scroll':
      return 'Прокрутить страницу'
    case 'open':
      return `Открыть ${next.url.slice(0, SHOWN_LENGTH)}`
    case 'wait':
      return 'Подождать страницу'
    case 'done':
      return 'Задача выполнена'
    case 'stuck':
      return `Нужна помощь: ${next.reason}`
  }
}
