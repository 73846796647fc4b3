import type { PhoneDevice, PhoneInputEvent, PhoneLink } from '#shared/phone'
import type { AndroidDriver, IosDriver } from '../driver.ts'
import type { PhoneConnection } from './connection.ts'
import type { LiveScreen } from './live-screen.ts'

/** A phone that is there. */
export interface PhoneEntry {
  readonly id: string
  readonly driver: AndroidDriver | IosDriver
  readonly connection: PhoneConnection
  readonly live: LiveScreen
  /** What a scan calls it. Before its first connection nobody knows its name. */
  seenAs?: string
  /** The app in front. */
  app?: string
  /** When the human last did something on its picture. */
  humanAt?: number
  /** How many of his inputs the phone is carrying out: a long text takes it a while. */
  inputs: number
  /** Takes its turn after the inputs before it. */
  input(event: PhoneInputEvent): void
}

/** The phone as pages and tools see it. */
export function describePhone(entry: PhoneEntry, knownAs: string | undefined): PhoneDevice {
  const { id, driver, live, seenAs, app } = entry
  const { links, state, stage, step, error, isReleased } = entry.connection
  const { name, model, osVersion } = driver.info()
  const ownName = model === undefined && seenAs ? seenAs : name
  const { ip, ready: wireless } = driver.wirelessInfo()
  const screen = driver.size()
  return {
    id,
    os: driver.os,
    name: knownAs ?? ownName,
    model,
    osVersion,
    links,
    via: driver.link(),
    state,
    wireless,
    ...(stage && { stage }),
    ...(step && { step }),
    ...(error && { error }),
    ...(screen.w > 0 && { screen }),
    ...(app && { app }),
    ...(ip && { ip }),
    ...(isReleased && { released: true }),
    ...(live.isAgentAtWork() && { agent: true }),
  }
}

export const linksOf = (...links: PhoneLink[]): PhoneLink[] => [...new Set(links)]
