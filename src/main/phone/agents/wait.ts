import { text as asStr, clamp } from '#shared/base'
import { PhoneError } from '../driver.ts'
import { findByText } from '../screen/find.ts'
import { type Args, asNum } from './arguments.ts'
import type { PhoneCall } from './phone-call.ts'

const LIMIT_MS = { least: 200, usual: 10_000, most: 30_000 }
const QUIET_MS = 500
const POLL_MS = 400

/** Nothing while the screen cannot be read: Android refuses as long as something moves, such as a sign of loading. */
async function isThere({ driver }: PhoneCall, text: string): Promise<boolean | undefined> {
  try {
    return findByText((await driver.screen()).nodes, text).length > 0
  } catch (error) {
    if (error instanceof PhoneError && error.code === 'ui_dump') return undefined
    throw error
  }
}

export async function waitFor(call: PhoneCall, args: Args): Promise<string> {
  const limit = clamp(asNum(args.timeout_ms) ?? LIMIT_MS.usual, LIMIT_MS.least, LIMIT_MS.most)
  const text = asStr(args.text)
  if (!text) {
    await call.phones.settle(call.id, limit, QUIET_MS)
    return 'экран успокоился'
  }

  const gone = args.gone === true
  const started = performance.now()
  const passed = () => performance.now() - started
  while (passed() < limit) {
    if ((await isThere(call, text)) === !gone) {
      return `${gone ? 'пропало' : 'появилось'} «${text}» за ${(passed() / 1000).toFixed(1)} с`
    }
    await call.pause(POLL_MS)
  }
  const seconds = Math.round(limit / 1000)
  throw new PhoneError('timeout', `за ${seconds} с «${text}» не ${gone ? 'пропало' : 'появилось'}`)
}
