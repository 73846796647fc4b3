import {
  messageOf,
  numberOnly,
  objectOrEmpty,
  onlyObjects,
  sharedRun,
  text,
  textOnly,
  withDeadline,
} from '#shared/base'
import type { HostingCloudState, RentedServer } from '#shared/online/hosting'
import { CloudError } from '../errors.ts'
import type { Cloud } from './client.ts'

const FRESH_MS = 10_000
/** The user's own servers need no cloud, and don't wait longer for it. */
const PATIENCE_MS = 4_000
/** Servers that are gone for good. */
const HIDDEN_STATUSES = ['closed']

export interface CloudService extends RentedServer {
  hostname: string
  ipv4: string | null
  status: string
  appsDomain: string
}

export interface CloudOverview {
  mode: string
  salesOpen: boolean
  email: string
  wallet: { available: number }
  services: CloudService[]
}

const whole = (value: unknown) => numberOnly(value) ?? 0

function overviewOf(value: unknown): CloudOverview {
  const { mode, salesOpen, account, wallet, services } = objectOrEmpty(value)
  // The page of a hotel's network, for one, is no account without servers.
  if (!Array.isArray(services)) throw new CloudError('UNAVAILABLE', 'Облако вернуло непонятный ответ')
  return {
    mode: text(mode),
    salesOpen: salesOpen === true,
    email: text(objectOrEmpty(account).email),
    wallet: { ...objectOrEmpty(wallet), available: whole(objectOrEmpty(wallet).available) },
    services: onlyObjects(services)
      .filter(({ status }) => !HIDDEN_STATUSES.includes(text(status)))
      .map((service) => ({
        serviceId: text(service.id),
        hostname: text(service.hostname),
        ipv4: textOnly(service.ipv4) || null,
        status: text(service.status),
        appsDomain: text(service.appsDomain),
        planName: text(service.planName),
        cpu: whole(service.cpu),
        memoryMb: whole(service.memoryMb),
        diskGb: whole(service.diskGb),
        location: text(service.location),
        billingMode: service.billingMode === 'hourly' ? 'hourly' : 'monthly',
        monthlyPrice: whole(service.monthlyPrice),
        hourlyPrice: whole(service.hourlyPrice),
        fundedThrough: textOnly(service.fundedThrough) ?? null,
        deleteAfter: textOnly(service.deleteAfter) ?? null,
        autoRenew: service.autoRenew !== false,
        powerState: text(service.powerState),
      })),
  }
}

/** Refusals that leave the user without servers there. */
const STATES = { SIGNED_OUT: 'signed-out', PRELAUNCH: 'prelaunch', ABSENT: 'absent' } as const

/** What the cloud last said about the user's account and servers. */
export function createOverview(cloud: Cloud['cloud']) {
  let known: { at: number; value?: CloudOverview; error?: CloudError } | undefined
  /** While the cloud fails, its servers are still there: without them a publication would go elsewhere. */
  let last: CloudOverview | undefined
  let changes = 0

  async function ask(): Promise<{ value: CloudOverview } | { error: CloudError }> {
    try {
      return { value: overviewOf(await cloud('/v1/desktop/overview')) }
    } catch (error) {
      return { error: error instanceof CloudError ? error : new CloudError('UNAVAILABLE', messageOf(error)) }
    }
  }

  const fetchNow = sharedRun(async function latest(): Promise<void> {
    const before = changes
    const answer = await ask()
    // The answer was on its way during a change, and may tell how things stood before.
    if (before !== changes) return latest()
    note(answer)
  })

  function note(answer: { value: CloudOverview } | { error: CloudError }) {
    if ('value' in answer) last = answer.value
    else if (answer.error.code in STATES) last = undefined
    known = { at: performance.now(), value: last, ...answer }
  }

  /** After a change in the cloud. */
  function drop() {
    changes++
    known = undefined
  }

  return {
    /** Never fails: `state` tells what went wrong. */
    async load(force = false): Promise<void> {
      if (!force && known && performance.now() - known.at < FRESH_MS) return
      await withDeadline(fetchNow(), PATIENCE_MS, () =>
        note({ error: new CloudError('UNAVAILABLE', 'Облако не отвечает') }),
      )
    },
    value: () => known?.value,
    drop,
    /** The account has changed. */
    forget() {
      drop()
      last = undefined
    },
    state(): HostingCloudState {
      const { value, error } = known ?? {}
      if (value && !error) {
        const { mode, salesOpen, email, wallet } = value
        return { state: 'ok', mode, salesOpen, email, wallet }
      }
      const state = STATES[error?.code as keyof typeof STATES] ?? 'unavailable'
      const hidesServers = !value && !((error?.code ?? '') in STATES)
      return { state, ...(error && { error: error.message }), ...(hidesServers && { hidesServers }) }
    },
  }
}

export type Overview = ReturnType<typeof createOverview>
