import { fmtDecimal, messageOf } from '#shared/base'
import type { HostedApp, HostingServer } from '#shared/online/hosting'
import { rubles } from '#shared/online/hosting'

/** What went wrong, without the name of the error's class. */
export const errText = (error: unknown): string => messageOf(error).replace(/^[A-Za-z]*Error: /, '')

export const rub = (kopecks: number | undefined): string => (kopecks === undefined ? '—' : rubles(kopecks))

export const day = (time: string | null | undefined): string => (time ? new Date(time).toLocaleDateString('ru-RU') : '')

/** Half a gigabyte is not one, and it is paid for. */
export const gigabytes = (megabytes: number): string => (megabytes ? fmtDecimal(megabytes / 1024) : '?')

/** "ok" and the others are colours of the theme. */
export type Tone = 'ok' | 'warn' | 'fail' | 'idle'
export type Status = readonly [label: string, tone: Tone]

const CLOUD_STATUS: Readonly<Record<string, Status>> = {
  pending: ['создаётся', 'warn'],
  suspended: ['приостановлен', 'fail'],
  closing: ['удаляется', 'idle'],
  failed: ['не создан', 'fail'],
}

const RUNTIME_STATUS: Readonly<Record<HostingServer['runtime']['state'], Status>> = {
  ready: ['готов', 'ok'],
  outdated: ['обновится при публикации', 'ok'],
  missing: ['не подготовлен', 'warn'],
  unreachable: ['нет связи', 'fail'],
  unknown: ['проверяю…', 'idle'],
}

export function serverStatus({ simulated, source, status, runtime }: HostingServer): Status {
  if (simulated) return ['тестовый', 'idle']
  if (source === 'cloud' && status !== 'active') return CLOUD_STATUS[status] ?? [status, 'idle']
  return RUNTIME_STATUS[runtime.state]
}

const APP_STATUS: Readonly<Record<string, Status>> = {
  running: ['работает', 'ok'],
  stopped: ['остановлено', 'idle'],
  restarting: ['перезапускается', 'warn'],
  exited: ['упало', 'fail'],
  missing: ['контейнера нет', 'fail'],
}

/** What it did when its server was last seen says little while that one is away. */
export const appStatus = ({ runtime }: HostingServer, { state }: HostedApp): Status =>
  runtime.state === 'unreachable' ? ['нет связи с сервером', 'idle'] : (APP_STATUS[state] ?? [state, 'fail'])
