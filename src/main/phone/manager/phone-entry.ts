import type { PhoneDevice, PhoneInputEvent, PhoneLink } from '#shared/phone'
import type { AndroidDriver, IosDriver } from '../driver.ts'
import type { LiveScreen } from './live-screen.ts'

/** A phone that is there, and how far the connection with it is. */
export interface PhoneEntry extends Pick<PhoneDevice, 'state' | 'links' | 'stage' | 'step' | 'error' | 'app'> {
  readonly id: string
  readonly driver: AndroidDriver | IosDriver
  readonly live: LiveScreen
  /** What a scan calls it. Before its first connection nobody knows its name. */
  seenAs?: string
  /** Takes its turn after the inputs before it. */
  input(event: PhoneInputEvent): void
  /** Shared by all who ask for the connection while it is made. */
  connecting?: Promise<void>
  /** Runs of the switch to wireless use; the phone may vanish from adb's list meanwhile. */
  switching: number
  /** Connections that have failed since the last good one, or the last that the user asked for. */
  failures: number
  /** Before this time no further one is tried unasked. */
  retryAt: number
}

/** Not to be touched by a scan: it may well be unseen at this moment. */
export const isBusy = ({ connecting, switching }: PhoneEntry): boolean => connecting !== undefined || switching > 0

const ALLOW_DEBUGGING = 'Разрешите отладку'
export const ALLOW_DEBUGGING_STEP = `${ALLOW_DEBUGGING} на телефоне: в окне «Разрешить отладку по USB?» нажмите «Разрешить» (отметьте «Всегда»)`
export const OFFLINE = 'adb видит телефон, но он не отвечает (offline). Переподключите кабель'

export const awaitsPermission = ({ state, step }: PhoneEntry): boolean =>
  state === 'human' && step?.startsWith(ALLOW_DEBUGGING) === true

/** The phone as pages and tools see it. */
export function describePhone(entry: PhoneEntry, givenName: string | undefined): PhoneDevice {
  const { id, driver, links, state, stage, step, error, app } = entry
  const { name, model, osVersion } = driver.info()
  const ownName = model === undefined && entry.seenAs ? entry.seenAs : name
  const { ip, ready: wireless } = driver.wirelessInfo()
  const screen = driver.size()
  return {
    id,
    os: driver.os,
    name: givenName ?? ownName,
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
  }
}

export const linksOf = (...links: PhoneLink[]): PhoneLink[] => [...new Set(links)]
