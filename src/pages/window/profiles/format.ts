import type { ProfileView } from '#shared/window/profiles'

const KB = 1024
const MB = 1024 * KB
const GB = 1024 * MB

/** The profile's sign: its emoji, else the first letter of its name. */
export function badge({ emoji, name }: Pick<ProfileView, 'emoji' | 'name'>): string {
  return emoji.trim() || [...name.trim()][0]?.toUpperCase() || '?'
}

export function fmtSize(bytes?: number): string {
  if (!bytes) return ''
  if (bytes < MB) return `${Math.max(1, Math.round(bytes / KB))} КБ`
  if (bytes < GB) return `${(bytes / MB).toFixed(bytes < 10 * MB ? 1 : 0)} МБ`
  return `${(bytes / GB).toFixed(1)} ГБ`
}
