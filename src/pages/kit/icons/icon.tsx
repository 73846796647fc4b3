import type { CSSProperties, SVGAttributes } from 'react'
import { type IconName, PATHS } from './paths.tsx'

export interface IconProps {
  /** A name that the set lacks leaves an empty place of the same size. */
  name: IconName | (string & {})
  size?: number
  /** In units of the icon's box. */
  stroke?: number
  className?: string
  style?: CSSProperties
  /** The accessible name; without it, screen readers skip the icon. */
  title?: string
}

interface Brand {
  box: number
  fill: string
}

const BRANDS = new Map<string, Brand>([
  ['claude', { box: 24, fill: '#D97757' }],
  ['codex', { box: 24, fill: 'var(--ink, currentColor)' }],
  ['opencode', { box: 300, fill: 'currentColor' }],
])

const outline = (stroke: number): SVGAttributes<SVGSVGElement> => ({
  fill: 'none',
  stroke: 'currentColor',
  strokeWidth: stroke,
  strokeLinecap: 'round',
  strokeLinejoin: 'round',
})

const isIconName = (name: string): name is IconName => Object.hasOwn(PATHS, name)

export function Icon({ name, size = 15, stroke = 1.5, className, style, title }: IconProps) {
  const brand = BRANDS.get(name)
  const box = brand?.box ?? 16
  return (
    <svg
      width={size}
      height={size}
      viewBox={`0 0 ${box} ${box}`}
      {...(brand ? { fill: brand.fill, stroke: 'none' } : outline(stroke))}
      className={className}
      style={{ display: 'block', flexShrink: 0, ...style }}
      role={title && 'img'}
      aria-label={title}
      aria-hidden={title ? undefined : true}
    >
      {title && <title>{title}</title>}
      {isIconName(name) && PATHS[name]}
    </svg>
  )
}
