import { randomUUID } from 'node:crypto'
import { readFile, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fetchBySystemProxy } from '#main/base/http'
import { isRecord, serialQueue } from '#shared/base'

const NET_TIMEOUT_MS = 8000

export type UsageEvent = 'app_open' | 'first_pane_spawned'

/** Reported once per profile, however often they happen. */
const ONCE_EVENTS: ReadonlySet<UsageEvent> = new Set(['first_pane_spawned'])

const ANON_ID = /^[0-9a-f-]{36}$/

export interface TelemetryDeps {
  /** The profile's folder of the application's own files. */
  folder: string
  /** The user's consent, asked at every event. */
  isEnabled(): boolean
  apiBase: string
  version: string
  platform: string
  fetch?: typeof fetchBySystemProxy
}

export interface UsageEvents {
  /** Returns at once and never fails: nothing waits for these events. */
  trackFunnel(event: UsageEvent): void
}

export function createUsageEvents(deps: TelemetryDeps): UsageEvents {
  const { folder, isEnabled, apiBase, version, platform, fetch: send = fetchBySystemProxy } = deps
  const idFile = join(folder, 'telemetry-id')
  const markersFile = join(folder, 'funnel.json')
  let anonId: string | undefined
  const reports = serialQueue()

  const installAnonId = async () => {
    if (anonId) return anonId
    const saved = (await readFile(idFile, 'utf8').catch(() => '')).trim()
    anonId = ANON_ID.test(saved) ? saved : randomUUID()
    // An id that cannot be kept lives for this run.
    if (anonId !== saved) await writeFile(idFile, anonId).catch(() => {})
    return anonId
  }

  const readMarkers = async (): Promise<Record<string, unknown>> => {
    try {
      const markers = JSON.parse(await readFile(markersFile, 'utf8'))
      return isRecord(markers) ? markers : {}
    } catch {
      return {}
    }
  }

  const deliver = async (event: UsageEvent) => {
    const response = await send(`${apiBase}?action=telemetry`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({
        event,
        anon_id: await installAnonId(),
        version,
        platform,
        ts: Math.floor(Date.now() / 1000),
      }),
      signal: AbortSignal.timeout(NET_TIMEOUT_MS),
    })
    const answer: unknown = response.ok && (await response.json())
    return isRecord(answer) && answer.success === true
  }

  const report = async (event: UsageEvent) => {
    if (!isEnabled()) return
    const once = ONCE_EVENTS.has(event)
    if (once && (await readMarkers())[event]) return
    if (!(await deliver(event)) || !once) return
    await writeFile(`${markersFile}.tmp`, JSON.stringify({ ...(await readMarkers()), [event]: true }))
    await rename(`${markersFile}.tmp`, markersFile)
  }

  return {
    trackFunnel(event) {
      // Losing a usage event is harmless, so the failure is not reported.
      reports.run(() => report(event)).catch(() => {})
    },
  }
}
