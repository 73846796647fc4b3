import type { ReactNode } from 'react'

const dot = { fill: 'currentColor', stroke: 'none' }

/** Signs of our own for programs without one in the icon set: drawn on its grid, with its stroke. */
const LOGOS = {
  'cursor-agent': <path d="M3.25 2.75 13 7.25 8.75 8.75 7.25 13z" />,
  gemini: (
    <>
      <circle cx="6" cy="8" r="3.75" />
      <circle cx="10" cy="8" r="3.75" />
    </>
  ),
  copilot: (
    <>
      <rect x="1.75" y="5" width="12.5" height="6.5" rx="3.25" />
      <circle cx="5.5" cy="8.25" r="1" {...dot} />
      <circle cx="10.5" cy="8.25" r="1" {...dot} />
    </>
  ),
  grok: (
    <>
      <path d="M5 2.75H2.75V13.25H5M11 2.75h2.25v10.5H11" />
      <circle cx="8" cy="8" r="1.5" {...dot} />
    </>
  ),
  aider: (
    <>
      <circle cx="8" cy="8" r="6.25" />
      <circle cx="8" cy="8" r="2.5" />
      <path d="m3.6 3.6 2.6 2.6M12.4 3.6 9.8 6.2M3.6 12.4l2.6-2.6M12.4 12.4 9.8 9.8" />
    </>
  ),
} satisfies Record<string, ReactNode>

type LogoName = keyof typeof LOGOS

export const isLogo = (program: string): program is LogoName => Object.hasOwn(LOGOS, program)

export const EngineLogo = ({ name, size = 16 }: { name: LogoName; size?: number }) => (
  <svg
    width={size}
    height={size}
    viewBox="0 0 16 16"
    fill="none"
    stroke="currentColor"
    strokeWidth={1.5}
    strokeLinecap="round"
    strokeLinejoin="round"
    style={{ display: 'block', flexShrink: 0 }}
    aria-hidden
  >
    {LOGOS[name]}
  </svg>
)

export const letterMark = (text: string): ReactNode => (
  <span
    style={{ display: 'block', width: 16, font: '700 11px / 16px var(--font-ui)', textAlign: 'center' }}
    aria-hidden
  >
    {text}
  </span>
)
