import type { CSSProperties } from 'react'
import type { Workspace } from '#shared/window/state'

/** "r, g, b" of a colour written with three or six digits. */
export function hexChannels(hex: string): string | undefined {
  const digits = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(hex.trim())?.[1]
  if (!digits) return undefined
  const pairs = digits.length === 3 ? [...digits].map((digit) => digit + digit) : (digits.match(/../g) ?? [])
  return pairs.map((pair) => Number.parseInt(pair, 16)).join(', ')
}

function tint(hex: string, alpha: number): string | undefined {
  const channels = hexChannels(hex)
  return channels && `rgba(${channels}, ${alpha})`
}

/** The colours of a workspace's row; the stylesheet gives the theme's for those that are left out. */
export function wsRowVars({ selColor, nameColor, color }: Workspace): CSSProperties {
  const vars = {
    '--ws-dot': selColor || color,
    '--ws-sel': selColor,
    '--ws-sel-bg': selColor && tint(selColor, 0.14),
    '--ws-hover-bg': selColor && tint(selColor, 0.08),
    '--ws-name': nameColor,
  }
  return Object.fromEntries(Object.entries(vars).filter(([, value]) => value)) as CSSProperties
}
