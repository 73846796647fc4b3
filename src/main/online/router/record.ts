// What `router.json` holds, checked field by field.

import { configuration } from '#main/base/platform'
import { fields, flag, idOrNothing, isRecord, objectOrEmpty, textOrEmpty } from '#shared/base'
import type { RouterModel } from '#shared/online/router'
import { ROUTER_DEFAULT_MODEL } from './agent-env.ts'
import { TOPUP_PATH } from './translation/errors.ts'

export const PORTS = { min: 53_100, max: 53_899 }
const LOOPBACK = ['127.0.0.1', 'localhost', '[::1]']

export interface RouterStatus {
  /** Null when the service did not tell. */
  balanceKop: number | null
  models: RouterModel[]
  topupUrl: string
  /** 0 for never */
  at: number
}

export interface RouterRecord {
  /** The bridge's last port: panes that outlive the application know it. */
  port: number
  keyId: number
  /** A digest of the account that the device key was issued for. */
  keyOwner: string
  baseUrl: string
  model: string
  /** OpenCode in panes works through the router. */
  opencode: boolean
  /** Claude Code's default account before the router took its place. */
  prevClaude: string
  status: RouterStatus
}

const urlOf = (value: unknown): URL | undefined => {
  const text = textOrEmpty(value)
  return URL.canParse(text) ? new URL(text) : undefined
}

/** The device key goes there, so it has to be encrypted on its way. */
export function safeBaseUrl(value: unknown): string {
  const url = urlOf(value)
  const secure = url?.protocol === 'https:' || (url?.protocol === 'http:' && LOOPBACK.includes(url.hostname))
  if (!url || !secure || url.username || url.password || url.search || url.hash) return configuration.routerService
  return url.href.replace(/\/+$/, '')
}

export function safeTopupUrl(value: unknown): string {
  const url = urlOf(value)
  if (url?.protocol === 'https:') return url.href
  return configuration.site && configuration.site + TOPUP_PATH
}

const amount = (value: unknown): number =>
  typeof value === 'number' && value > 0 && Number.isFinite(value) ? value : 0

/** The service writes its names in snake case. */
function modelOf(value: unknown): RouterModel[] {
  const model = objectOrEmpty(value)
  const id = idOrNothing(model.id)
  if (!id) return []
  return [
    {
      id,
      label: idOrNothing(model.label) ?? id,
      vendor: textOrEmpty(model.vendor),
      inKopPerMtok: amount(model.inKopPerMtok ?? model.in_kop_per_mtok),
      outKopPerMtok: amount(model.outKopPerMtok ?? model.out_kop_per_mtok),
      context: amount(model.context),
      maxOutput: amount(model.maxOutput ?? model.max_output),
      live: model.live === true,
      featured: model.featured === true,
    },
  ]
}

export const modelsOf = (value: unknown): RouterModel[] => (Array.isArray(value) ? value.flatMap(modelOf) : [])

export const balanceOf = (value: unknown): number | null =>
  Number.isFinite(Number(value)) ? Math.round(Number(value)) : null

const statusOf = fields<RouterStatus>({
  balanceKop: (value) => (typeof value === 'number' ? balanceOf(value) : null),
  models: modelsOf,
  topupUrl: safeTopupUrl,
  at: amount,
})

const portOf = (value: unknown): number =>
  Number.isInteger(value) && (value as number) >= PORTS.min && (value as number) <= PORTS.max ? (value as number) : 0

export const recordOf = fields<RouterRecord>({
  port: portOf,
  keyId: amount,
  keyOwner: textOrEmpty,
  baseUrl: safeBaseUrl,
  model: (value) => idOrNothing(value) ?? ROUTER_DEFAULT_MODEL,
  opencode: flag,
  prevClaude: textOrEmpty,
  status: (value) => statusOf(isRecord(value) ? value : {}),
})
