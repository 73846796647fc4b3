import { text as asStr } from '#shared/base'
import { PhoneError, type PhoneNode } from '../driver.ts'
import { findByText } from '../screen/find.ts'
import { center, clip } from '../screen/nodes.ts'
import { type Args, asNum } from './arguments.ts'
import type { PhoneCall } from './phone-call.ts'

export interface Target {
  at: { x: number; y: number }
  /** For the agent. */
  name: string
  /** Unless only a place was named. */
  node?: PhoneNode
}

/** So many elements are named when the one that was looked for is not there. */
const NAMED = 20

const nameOf = ({ ref, label }: PhoneNode) => (label ? `${ref} «${clip(label)}»` : ref)
const targetOf = (node: PhoneNode): Target => ({ at: center(node), name: nameOf(node), node })

async function byText(call: PhoneCall, text: string, nth: number): Promise<Target> {
  let { nodes } = await call.lookAgain()
  let [found] = findByText(nodes, text, nth)
  if (!found) {
    try {
      nodes = (await call.snapshot({ ocr: true })).nodes
      found = findByText(nodes, text, nth)[0]
    } catch {
      // The first snapshot tells what there is.
    }
  }
  if (found) return targetOf(found)
  call.tellNames()
  const labelled = nodes.filter(({ label }) => label).slice(0, NAMED)
  const there = labelled.map(nameOf).join(', ') || 'ничего с текстом'
  throw new PhoneError('not_found', `на экране нет «${text}». Есть: ${there}`)
}

/** By name, by visible text or by place, whichever is given first. */
export async function resolveTarget(call: PhoneCall, args: Args): Promise<Target> {
  const ref = asStr(args.ref)
  if (ref) {
    const node = await call.named(ref)
    if (node) return targetOf(node)
    throw new PhoneError('stale', `ref ${ref} не найден на последнем снимке — сделай phone_snapshot`)
  }
  const text = asStr(args.text)
  if (text) return call.unseen(() => byText(call, text, asNum(args.nth) ?? 1))
  const [x, y] = [asNum(args.x), asNum(args.y)]
  if (x !== undefined && y !== undefined) return { at: { x, y }, name: `(${Math.round(x)},${Math.round(y)})` }
  throw new PhoneError('bad_args', 'укажи ref, text или x+y')
}
