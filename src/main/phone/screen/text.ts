// A screen as agents read it: one line for each element.

import type { PhoneNode, PhoneScreen } from '../driver.ts'
import { center, clip } from './nodes.ts'

interface TextOptions {
  /** Adds where the elements are. */
  coords?: boolean
}

const NOTHING_TO_READ = '(на экране нет элементов с текстом — нужен phone_screenshot или ocr:true)'
const UNREAD = '(текст с картинки прочитать не удалось — повтори или возьми phone_screenshot)'
const VIA = { ax: '', ocr: 'текст по OCR', 'ax+ocr': 'дерево + OCR' }
/** A list of changes longer than this is worth less than the screen itself. */
const MOST_CHANGES = { lines: 8, share: 0.6 }
const GONE_NAMED = 6

function flags({ role, checked, off, focused, scroll }: PhoneNode): string {
  const set = [
    checked !== undefined && (checked ? 'on' : 'off'),
    off && 'disabled',
    focused && 'focused',
    scroll && role !== 'list' && 'scroll',
  ]
  return set.filter(Boolean).join(',')
}

export function formatNode(node: PhoneNode, { coords }: TextOptions = {}): string {
  const { ref, role, label, id, value } = node
  const name = label ? `"${clip(label)}"` : id && `#${id}`
  const marks = flags(node)
  const { x, y } = center(node)
  const place = coords && `@${Math.round(x)},${Math.round(y)}`
  return [ref, role, name, value && `="${clip(value)}"`, marks && `[${marks}]`, place].filter(Boolean).join(' ')
}

export function formatScreen(screen: PhoneScreen, nodes: readonly PhoneNode[], options?: TextOptions): string {
  const { app, w, h, keyboard, via, unread } = screen
  const head = [`app: ${app || '?'}`, `${w}×${h}`, keyboard && 'клавиатура открыта', VIA[via]]
    .filter(Boolean)
    .join(' · ')
  const lines = nodes.map((node) => formatNode(node, options))
  if (unread) lines.push(UNREAD)
  return [head, ...(lines.length > 0 ? lines : [NOTHING_TO_READ])].join('\n')
}

const hasChanged = (before: PhoneNode, now: PhoneNode) =>
  (['value', 'checked', 'off', 'focused', 'label'] as const).some((field) => before[field] !== now[field])

/** What is new since the snapshot before, or the whole screen (`full`) when that says it shorter. */
export function diffScreens(
  prevApp: string,
  prev: readonly PhoneNode[],
  screen: PhoneScreen,
  next: readonly PhoneNode[],
  options?: TextOptions,
): { text: string; full: boolean } {
  const whole = () => ({ text: formatScreen(screen, next, options), full: true })
  if (prevApp !== screen.app || prev.length === 0) return whole()

  const before = new Map(prev.map((node) => [node.ref, node]))
  const lines = next.flatMap((node) => {
    const known = before.get(node.ref)
    if (known && !hasChanged(known, node)) return []
    return `${known ? '~' : '+'} ${formatNode(node, options)}`
  })
  const present = new Set(next.map(({ ref }) => ref))
  const gone = prev.filter(({ ref }) => !present.has(ref)).map(({ ref }) => ref)
  if (gone.length > 0) {
    const more = gone.length > GONE_NAMED ? ' …' : ''
    lines.push(`- ушли ${gone.length}: ${gone.slice(0, GONE_NAMED).join(' ')}${more}`)
  }
  if (lines.length > Math.max(MOST_CHANGES.lines, MOST_CHANGES.share * next.length)) return whole()

  const head = `app: ${screen.app} · изменения${screen.keyboard ? ' · клавиатура открыта' : ''}`
  return { text: lines.length > 0 ? [head, ...lines].join('\n') : `${head}: экран не изменился`, full: false }
}
