import { text as asStr, clamp, messageOf, objectOnly, objectOrEmpty } from '#shared/base'
import { PhoneError, RELEASED } from '../driver.ts'
import { openApp, openLink } from './apps.ts'
import { type Args, asNum } from './arguments.ts'
import type { PhoneCall } from './phone-call.ts'
import { press, swipe, tap, typeText } from './touch.ts'
import { waitFor } from './wait.ts'

const BETWEEN_MS = 180
const SLEEP_MS = { usual: 300, most: 10_000 }
const SHOWN_OF_UNKNOWN = 80

function tapArgs({ tap: target, hold_ms }: Args): Args {
  const held = asNum(hold_ms) ? { hold_ms } : {}
  const named = objectOnly(target)
  if (named) return { ...named, ...held }
  const text = asStr(target)
  return { ...(/^e?\d+$/.test(text) ? { ref: text } : { text }), ...held }
}

async function sleep(call: PhoneCall, { sleep: asked }: Args): Promise<string> {
  const ms = clamp(asNum(asked) ?? SLEEP_MS.usual, 0, SLEEP_MS.most)
  await call.pause(ms)
  return `пауза ${ms} мс`
}

/** The first whose key a step has. */
const STEPS: readonly [string, (call: PhoneCall, step: Args) => Promise<string>][] = [
  ['tap', (call, step) => tap(call, tapArgs(step))],
  ['type', (call, step) => typeText(call, { ...step, text: step.type })],
  ['press', (call, step) => press(call, { ...step, key: step.press })],
  ['scroll', swipe],
  ['swipe', (call, step) => swipe(call, { ...step, scroll: step.swipe })],
  ['wait', (call, step) => waitFor(call, { ...step, text: step.wait })],
  ['app', (call, step) => openApp(call, { name: step.app })],
  ['url', (call, step) => openLink(call, { url: step.url })],
  ['sleep', sleep],
]

function runStep(call: PhoneCall, step: unknown): Promise<string> {
  const args = objectOrEmpty(step)
  const known = STEPS.find(([key]) => Object.hasOwn(args, key))
  if (known) return known[1](call, args)
  const written = JSON.stringify(step).slice(0, SHOWN_OF_UNKNOWN).toWellFormed()
  throw new PhoneError('bad_args', `непонятный шаг: ${written}`)
}

const told = (done: readonly string[]): string => `сделано: ${done.join('; ') || 'ничего'}`

async function failure(call: PhoneCall, error: unknown, done: readonly string[]): Promise<PhoneError> {
  const code = (error as { code?: unknown } | null)?.code
  // A phone that refuses to tell its screen has been asked for half a minute.
  const changes = code === 'ui_dump' ? '' : await call.report('diff').catch(() => '')
  const lines = [`шаг ${done.length + 1} не выполнен: ${messageOf(error)}`, told(done), ...(changes ? [changes] : [])]
  return new PhoneError(typeof code === 'string' && code ? code : 'step_failed', lines.join('\n'))
}

/** Several actions in one call; the first that fails is the last. */
export async function runSteps(call: PhoneCall, { steps }: Args): Promise<string> {
  if (!Array.isArray(steps) || steps.length === 0) throw new PhoneError('bad_args', 'steps пуст')
  const done: string[] = []
  for (const step of steps) {
    if (done.length > 0) await call.pause(BETWEEN_MS)
    call.refuseCancelled()
    if (call.phones.isReleased(call.id)) throw new PhoneError('released', `${RELEASED}\n${told(done)}`)
    try {
      done.push(await runStep(call, step))
    } catch (error) {
      throw await failure(call, error, done)
    }
  }
  return `выполнено ${done.length}: ${done.join('; ')}`
}
