import type { OnProgress } from '#main/base/timing'
import type { SessionRegistry } from '#main/programs/sessions'
import type { BridgeProgress } from '#shared/programs/conversations'
import type { Links } from '../store/links.ts'
import type { Sidecars } from '../store/sidecar.ts'
import type { BridgeConfig, HandoffRequest } from '../types.ts'

/** What one plan, hand-off, copy, sync or repair of one conversation works with. */
export interface Run {
  conversationId: string
  /** the options as they were when it began */
  cfg: BridgeConfig
  /** of a sync only its store */
  req: Omit<HandoffRequest, 'to'>
  adapters: Pick<SessionRegistry, 'adapterFor' | 'contextFor'>
  links: Links
  sidecars: Sidecars
  isPaneAlive(paneId: string): boolean
  /** The line, read with the one below it, is a program's notice of a usage limit. */
  isLimitLine(provider: string, line: string, next: string): boolean
  progress(phase: BridgeProgress['phase'], done: number, total: number): void
}

export const DISABLED = 'Перенос сессий выключен в настройках.'

const PER_CENT = 100

/** The steps that take long with a long conversation: the phase of each, and the part of it that the step fills. */
const STEPS = {
  readCopy: ['read', 0, 0.2],
  readSource: ['read', 0.2, 0.6],
  storeCopy: ['read', 0.6, 1],
  writeTarget: ['write', 0, 0.5],
  readBack: ['write', 0.5, 1],
} as const

/** Tells a step's progress as a share of `total`. Never as all of it: that would say that the work is over. */
export function stepProgress({ progress }: Run, step: keyof typeof STEPS, total = PER_CENT): OnProgress {
  const [phase, from, to] = STEPS[step]
  let told = 0
  return (part, whole) => {
    const perCent = Math.floor(PER_CENT * (from + ((to - from) * part) / whole))
    if (perCent > told && part < whole) progress(phase, Math.floor((total * perCent) / PER_CENT), total)
    told = perCent
  }
}
