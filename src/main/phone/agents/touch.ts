// What fingers do. Each answers what was done, in the agent's words.

import { text as asStr, clamp, cut } from '#shared/base'
import { KEYS, type PhonePoint } from '#shared/phone'
import { PhoneError, type PhoneNode, type PhoneScreen } from '../driver.ts'
import { clip, TYPED } from '../screen/nodes.ts'
import { type Args, asNum } from './arguments.ts'
import type { PhoneCall } from './phone-call.ts'
import { resolveTarget } from './targets.ts'

type Point = Pick<PhonePoint, 'x' | 'y'>

const BACKSPACE = '\b'
/** Until the keyboard takes letters. */
const FOCUS_MS = { ios: 450, android: 250 }
/** Without the field's text known, enough for a usual one. */
const DELETIONS = { least: 24, most: 500, spare: 4 }
/** Rounds of deletions. Each leaves what stands behind the place where the finger has put the cursor. */
const MOST_ROUNDS = 8
/** As far from the lower right corner of a field one still touches its last letter. */
const INSIDE = 4
const MARK_LENGTH = 24
const GESTURE_MS = 300
const BETWEEN_SCROLLS_MS = 250
/** Where to scroll when no element is named: clear of the bars at the edges. */
const MIDDLE = { x: 0.1, y: 0.18, w: 0.8, h: 0.64 }
/** Where the finger starts, from the middle; it ends on the other side. */
const FINGER = new Map([
  ['down', [0, 1]],
  ['up', [0, -1]],
  ['right', [1, 0]],
  ['left', [-1, 0]],
] as const)

/** The name of an element, as snapshots write it. */
const isRef = (text: string): boolean => /^e\d+$/.test(text)

const times = (count: number) => (count > 1 ? ` ×${count}` : '')

export async function tap(call: PhoneCall, args: Args): Promise<string> {
  const target = await resolveTarget(call, args)
  const at = call.onScreen(target.at)
  const hold = asNum(args.hold_ms)
  call.mark(hold ? 'long' : 'tap', { at })
  if (hold) {
    await call.act((phone) => phone.longPress(at.x, at.y, hold))
    return `долгое нажатие ${target.name}`
  }
  if (args.double === true) {
    await call.act((phone) => phone.doubleTap(at.x, at.y))
    return `двойное нажатие ${target.name}`
  }
  await call.act((phone) => phone.tap(at.x, at.y))
  return `нажал ${target.name}`
}

async function focusField(call: PhoneCall, args: Args) {
  const into = asStr(args.into)
  const ref = asStr(args.ref) || (isRef(into) ? into : '')
  if (!ref && !into) return undefined
  const target = await resolveTarget(call, ref ? { ref } : { text: into })
  const at = call.onScreen(target.at)
  call.mark('tap', { at })
  await call.act((phone) => phone.tap(at.x, at.y))
  await call.pause(FOCUS_MS[call.driver.os])
  return target.node
}

async function erase(call: PhoneCall, count: number): Promise<void> {
  if (call.driver.os === 'ios') return call.act((phone) => phone.text(BACKSPACE.repeat(count)))
  for (let done = 0; done < count; done += 1) await call.act((phone) => phone.key('delete'))
}

/** Longer texts were typed by somebody. */
const OWN_TEXT = 60
const UNSEEN = 'по экрану не видно, стёрся ли прежний текст'

/** Android tells nothing while something moves, and on some screens something always does. */
async function screenNow({ driver }: PhoneCall): Promise<PhoneScreen | undefined> {
  try {
    return await driver.screen()
  } catch (error) {
    if (error instanceof PhoneError && error.code === 'ui_dump') return undefined
    throw error
  }
}

/** The field as it is now: a keyboard may have moved it, and without its text it may have another name. */
function sameField(nodes: readonly PhoneNode[], { role, id, label }: PhoneNode): PhoneNode | undefined {
  const alike = nodes.filter((node) => node.role === role)
  const same = alike.find((node) => node.focused) ?? alike.find((node) => (id ? node.id === id : node.label === label))
  return same ?? (alike.length === 1 ? alike[0] : undefined)
}

/** The field that the letters will go to. An iPhone may not tell it, but with one field under an open keyboard it is that. */
async function fieldInUse(call: PhoneCall): Promise<PhoneNode | undefined> {
  const { nodes = [], keyboard } = (await screenNow(call)) ?? {}
  const fields = nodes.filter(({ role }) => TYPED.has(role))
  const onlyOne = call.driver.os === 'ios' && keyboard && fields.length === 1 ? fields[0] : undefined
  return fields.find(({ focused }) => focused) ?? onlyOne
}

/**
 * Nothing is typed behind the remains of an old text, which would then be sent with it. Answers whether the phone let us
 * see that.
 */
async function clearField(call: PhoneCall, named: PhoneNode | undefined): Promise<boolean> {
  const { least, most, spare } = DELETIONS
  const field = named ?? (await fieldInUse(call))
  let held = field?.value ?? ''
  for (let round = 0; round < MOST_ROUNDS; round += 1) {
    await erase(call, clamp(held.length + spare, least, most))
    const screen = field && (await screenNow(call))
    if (!field || !screen) return false
    const now = sameField(screen.nodes, field)
    if (!now?.value) return true
    // A hint that is told as the field's text, or a mask such as "+7": no deletion changes it.
    if (round > 0 && now.value === held && (call.driver.os === 'ios' || held.length <= OWN_TEXT)) return true
    held = now.value
    const end = { x: now.x + now.w - INSIDE, y: now.y + now.h - INSIDE }
    const { x, y } = call.onScreen(end)
    await call.act((phone) => phone.tap(x, y))
    await call.pause(FOCUS_MS[call.driver.os])
  }
  throw new PhoneError('not_cleared', `поле не очистилось, в нём осталось «${clip(held)}»; новый текст не введён`)
}

export async function typeText(call: PhoneCall, args: Args): Promise<string> {
  const text = asStr(args.text)
  const field = await focusField(call, args)
  const isClear = args.clear !== true || (await clearField(call, field))
  const shown = field?.role === 'secure' ? '•'.repeat(text.length) : text
  call.mark('type', { label: cut(shown, MARK_LENGTH) })
  await call.act((phone) => phone.text(text))
  const done = `ввёл ${[...text].length} симв.${field ? ` в ${field.ref}` : ''}`
  if (args.submit !== true) return isClear ? done : `${done}; ${UNSEEN}`
  if (!isClear) return `${done}; ${UNSEEN}, поэтому Enter не нажат`
  await call.act((phone) => phone.key('enter'))
  return `${done} + Enter`
}

async function draw(call: PhoneCall, from: Point, to: Point, ms: number): Promise<void> {
  const [at, end] = [call.onScreen(from), call.onScreen(to)]
  call.mark('swipe', { at, to: end })
  const way = [
    { ...at, ms: 0 },
    { ...end, ms },
  ]
  await call.act((phone) => phone.gesture(way))
}

/** One end of a gesture, when both its numbers are there. */
function pointOf(value: unknown): Point | undefined {
  if (!Array.isArray(value) || value.length < 2) return undefined
  const [x, y] = value.map(asNum)
  return x === undefined || y === undefined ? undefined : { x, y }
}

async function scrolledBox(call: PhoneCall, ref: string) {
  if (ref) {
    const node = await call.named(ref)
    if (node) return node
    throw new PhoneError('stale', `ref ${ref} не найден — сделай phone_snapshot`)
  }
  const { w, h } = call.driver.size()
  return { x: w * MIDDLE.x, y: h * MIDDLE.y, w: w * MIDDLE.w, h: h * MIDDLE.h }
}

export async function swipe(call: PhoneCall, args: Args): Promise<string> {
  const ms = asNum(args.ms) ?? GESTURE_MS
  const [from, to] = [pointOf(args.from), pointOf(args.to)]
  if (from && to) {
    await draw(call, from, to, ms)
    return `жест (${from.x},${from.y})→(${to.x},${to.y})`
  }

  const direction = asStr(args.scroll) || 'down'
  const finger = FINGER.get(direction as 'down')
  if (!finger) throw new PhoneError('bad_args', `scroll: up, down, left или right, а не «${direction}»`)
  const box = await scrolledBox(call, asStr(args.ref))
  const amount = clamp(asNum(args.amount) ?? 0.6, 0.05, 0.95)
  const count = clamp(Math.round(asNum(args.times) ?? 1), 1, 10)
  const [right, down] = finger
  const middle = { x: box.x + box.w / 2, y: box.y + box.h / 2 }
  const [dx, dy] = [(right * box.w * amount) / 2, (down * box.h * amount) / 2]
  for (let done = 0; done < count; done += 1) {
    const start = { x: middle.x + dx, y: middle.y + dy }
    await draw(call, start, { x: middle.x - dx, y: middle.y - dy }, ms)
    if (count > 1) await call.pause(BETWEEN_SCROLLS_MS)
  }
  return `прокрутил ${direction}${times(count)}`
}

export async function press(call: PhoneCall, args: Args): Promise<string> {
  const name = asStr(args.key)
  const key = KEYS.find((each) => each === name)
  if (!key) throw new PhoneError('bad_args', `нет кнопки «${name}»`)
  const count = clamp(Math.round(asNum(args.times) ?? 1), 1, 50)
  call.mark('key', { label: key })
  if (key === 'delete') await erase(call, count)
  else for (let done = 0; done < count; done += 1) await call.act((phone) => phone.key(key))
  return `${key}${times(count)}`
}
