import type { ReactNode } from 'react'

const frame = <rect x="1.75" y="2.75" width="12.5" height="10.5" rx="1.5" />
const square = <rect x="2.25" y="2.25" width="11.5" height="11.5" rx="2" />
const disc = <circle cx="8" cy="8" r="6.25" />
const bell = <path d="M4 10.75V7a4 4 0 0 1 8 0v3.75l1.25 1.5H2.75zM6.75 14.5h2.5" />
const speaker = <path d="M2 6.25h2.25L7.75 3.5v9L4.25 9.75H2z" />
const openBox = <path d="M12.5 9v3a1.5 1.5 0 0 1-1.5 1.5H4A1.5 1.5 0 0 1 2.5 12V5A1.5 1.5 0 0 1 4 3.5h3" />
const solid = { fill: 'currentColor', stroke: 'none' }

/** Rays and petals of the two round brand marks stand around the middle of their box. */
const around = (count: number, shape: string) =>
  Array.from({ length: count }, (_, index) => {
    const angle = (360 / count) * index
    return <path key={angle} transform={`rotate(${angle} 12 12)`} fillRule="evenodd" d={shape} />
  })

/**
 * Outlines in a box of 16 units: shapes keep 2 units from the edge, corners are rounded by 1.5.
 * The three brand marks have boxes of their own.
 */
export const PATHS = {
  shield: <path d="M8 1.75 13 3.5v4c0 3.2-2.1 5.6-5 6.75-2.9-1.15-5-3.55-5-6.75v-4z" />,
  keyboard: (
    <>
      <rect x="1.75" y="3.75" width="12.5" height="8.5" rx="1.5" />
      <path d="M4.5 6.6h.01M6.85 6.6h.01M9.15 6.6h.01M11.5 6.6h.01M5.5 9.4h5" />
    </>
  ),
  'credit-card': (
    <>
      <rect x="1.75" y="3.25" width="12.5" height="9.5" rx="1.5" />
      <path d="M1.75 6.5h12.5M4.5 10h2" />
    </>
  ),
  lock: (
    <>
      <rect x="3" y="7" width="10" height="6.75" rx="1.5" />
      <path d="M5.25 7V5a2.75 2.75 0 0 1 5.5 0v2" />
    </>
  ),
  info: (
    <>
      {disc}
      <path d="M8 7.5V11M8 5h.01" />
    </>
  ),
  plugin: <path d="M5.75 1.75v3M10.25 1.75v3M3.75 4.75h8.5v2.5a4.25 4.25 0 0 1-8.5 0zM8 11.5v2.75" />,
  pick: (
    <>
      <circle cx="8" cy="8" r="2.5" />
      <path d="M8 1.75V3.5M8 12.5v1.75M1.75 8H3.5M12.5 8h1.75" />
    </>
  ),
  search: (
    <>
      <circle cx="7" cy="7" r="4.75" />
      <path d="M10.5 10.5 14 14" />
    </>
  ),
  home: <path d="M2 7.5l6-5.25 6 5.25M3.75 6v7.5h8.5V6M6.5 13.5v-4h3v4" />,
  grid: (
    <>
      <rect x="2.25" y="2.25" width="4.5" height="4.5" rx="1" />
      <rect x="9.25" y="2.25" width="4.5" height="4.5" rx="1" />
      <rect x="2.25" y="9.25" width="4.5" height="4.5" rx="1" />
      <rect x="9.25" y="9.25" width="4.5" height="4.5" rx="1" />
    </>
  ),
  book: (
    <path d="M8 4C6.5 2.9 4.5 2.5 2 2.5v9.75c2.5 0 4.5.4 6 1.5 1.5-1.1 3.5-1.5 6-1.5V2.5c-2.5 0-4.5.4-6 1.5zM8 4v9.75" />
  ),
  cloud: <path d="M4.75 12.5a3 3 0 0 1-.3-5.98 3.75 3.75 0 0 1 7.2.73 2.65 2.65 0 0 1-.15 5.25z" />,
  route: (
    <>
      <circle cx="3.75" cy="12" r="1.75" />
      <circle cx="12.25" cy="4" r="1.75" />
      <path d="M5.5 12h5.25a2 2 0 0 0 0-4h-5.5a2 2 0 0 1 0-4h5.25" />
    </>
  ),
  server: (
    <>
      <rect x="2.25" y="2.25" width="11.5" height="4.75" rx="1.5" />
      <rect x="2.25" y="9" width="11.5" height="4.75" rx="1.5" />
      <path d="M4.75 4.6h.01M4.75 11.4h.01" />
    </>
  ),
  bell,
  'bell-off': (
    <>
      {bell}
      <path d="M2 2l12 12" />
    </>
  ),
  mic: (
    <>
      <rect x="5.75" y="1.75" width="4.5" height="7.5" rx="2.25" />
      <path d="M3.25 7.5a4.75 4.75 0 0 0 9.5 0M8 12.25v2" />
    </>
  ),
  compass: (
    <>
      {disc}
      <path d="M10.75 5.25l-1.5 4-4 1.5 1.5-4z" />
    </>
  ),
  close: <path d="M4 4l8 8M12 4l-8 8" />,
  'split-v': (
    <>
      {square}
      <path d="M8 2.25v11.5" />
    </>
  ),
  'split-h': (
    <>
      {square}
      <path d="M2.25 8h11.5" />
    </>
  ),
  memory: (
    <>
      <rect x="4" y="4" width="8" height="8" rx="1.5" />
      <path d="M6.25 1.75V4M9.75 1.75V4M6.25 12v2.25M9.75 12v2.25M1.75 6.25H4M1.75 9.75H4M12 6.25h2.25M12 9.75h2.25" />
    </>
  ),
  sessions: <path d="M2.5 8a5.5 5.5 0 1 0 1.7-3.98L2.5 5.5M2.5 2.5v3h3M8 5v3.25l2 1.25" />,
  usage: <path d="M3 13.5V9M8 13.5v-11M13 13.5V6" />,
  sun: (
    <>
      <circle cx="8" cy="8" r="2.75" />
      <path d="M8 1.5v1.25M8 13.25v1.25M1.5 8h1.25M13.25 8h1.25M3.4 3.4l.9.9M11.7 11.7l.9.9M3.4 12.6l.9-.9M11.7 4.3l.9-.9" />
    </>
  ),
  moon: <path d="M13.5 9.5a5.75 5.75 0 1 1-7-7 5.5 5.5 0 0 0 7 7z" />,
  gear: (
    <>
      <path d="M6.94 3.42L7.01 1.78L8.99 1.78L9.06 3.42L10.49 4.01L11.70 2.90L13.10 4.30L11.99 5.51L12.58 6.94L14.22 7.01L14.22 8.99L12.58 9.06L11.99 10.49L13.10 11.70L11.70 13.10L10.49 11.99L9.06 12.58L8.99 14.22L7.01 14.22L6.94 12.58L5.51 11.99L4.30 13.10L2.90 11.70L4.01 10.49L3.42 9.06L1.78 8.99L1.78 7.01L3.42 6.94L4.01 5.51L2.90 4.30L4.30 2.90L5.51 4.01z" />
      <circle cx="8" cy="8" r="2" />
    </>
  ),
  'chevron-down': <path d="M4 6l4 4 4-4" />,
  plus: <path d="M8 3v10M3 8h10" />,
  fullscreen: (
    <path d="M2.5 5.75V4A1.5 1.5 0 0 1 4 2.5h1.75M10.25 2.5H12A1.5 1.5 0 0 1 13.5 4v1.75M13.5 10.25V12a1.5 1.5 0 0 1-1.5 1.5h-1.75M5.75 13.5H4A1.5 1.5 0 0 1 2.5 12v-1.75" />
  ),
  popout: (
    <>
      {openBox}
      <path d="M7.5 8.5l6-6M9.75 2.5h3.75v3.75" />
    </>
  ),
  dock: (
    <>
      {openBox}
      <path d="M13.5 2.5l-6 6M7.5 4.75V8.5h3.75" />
    </>
  ),
  archive: (
    <>
      <rect x="1.75" y="2.5" width="12.5" height="3.25" rx="1" />
      <path d="M3 5.75V12a1.5 1.5 0 0 0 1.5 1.5h7A1.5 1.5 0 0 0 13 12V5.75M6.5 8.75h3" />
    </>
  ),
  refresh: <path d="M13.5 8a5.5 5.5 0 1 1-1.7-3.98L13.5 5.5M13.5 2.5v3h-3" />,
  folder: (
    <path d="M1.75 12V4a1.5 1.5 0 0 1 1.5-1.5h2.9a1 1 0 0 1 .75.35L8 4.25h4.75a1.5 1.5 0 0 1 1.5 1.5V12a1.5 1.5 0 0 1-1.5 1.5h-9.5a1.5 1.5 0 0 1-1.5-1.5z" />
  ),
  layout: (
    <>
      {square}
      <path d="M8 2.25v11.5M8 8h5.75" />
    </>
  ),
  canvas: (
    <>
      <rect x="5.75" y="5.75" width="8.5" height="8" rx="1.5" />
      <path d="M5.75 10.25h-2.5a1.5 1.5 0 0 1-1.5-1.5v-5a1.5 1.5 0 0 1 1.5-1.5h5.5a1.5 1.5 0 0 1 1.5 1.5v2" />
    </>
  ),
  more: (
    <g {...solid}>
      <circle cx="3.25" cy="8" r="1.15" />
      <circle cx="8" cy="8" r="1.15" />
      <circle cx="12.75" cy="8" r="1.15" />
    </g>
  ),
  branch: (
    <>
      <circle cx="4.25" cy="3.75" r="1.75" />
      <circle cx="4.25" cy="12.25" r="1.75" />
      <circle cx="11.75" cy="5.25" r="1.75" />
      <path d="M4.25 5.5v5M11.75 7a2.25 2.25 0 0 1-2.25 2.25h-3A2.25 2.25 0 0 0 4.25 10.5" />
    </>
  ),
  trash: (
    <path d="M2.5 4.25h11M6 4.25V2.5h4v1.75M3.75 4.25l.6 7.85a1.5 1.5 0 0 0 1.5 1.4h4.3a1.5 1.5 0 0 0 1.5-1.4l.6-7.85M6.5 7.25v3.25M9.5 7.25v3.25" />
  ),
  prompt: <path d="M3 4.5L6.5 8 3 11.5M8.25 11.5H13" />,
  check: <path d="M3 8.5l3.25 3.25L13 4.75" />,
  play: <path d="M5 3.25v9.5L12.75 8z" fill="currentColor" />,
  pause: <path d="M4.5 3.5h1.5v9H4.5zM10 3.5h1.5v9H10z" fill="currentColor" />,
  loop: <path d="M2.5 8V7a2.5 2.5 0 0 1 2.5-2.5h8M11 2.5l2 2-2 2M13.5 8v1a2.5 2.5 0 0 1-2.5 2.5H3M5 9.5l-2 2 2 2" />,
  stop: <rect x="4" y="4" width="8" height="8" rx="1.5" {...solid} />,
  image: (
    <>
      {frame}
      <circle cx="5.25" cy="6" r="1" />
      <path d="M2.25 12l3.5-3 2.25 1.75 3-3 3.25 3" />
    </>
  ),
  sound: (
    <>
      {speaker}
      <path d="M10 6a2.75 2.75 0 0 1 0 4M12 4a5.5 5.5 0 0 1 0 8" />
    </>
  ),
  'sound-off': (
    <>
      {speaker}
      <path d="M10.5 6.25l3.5 3.5M14 6.25l-3.5 3.5" />
    </>
  ),
  trophy: (
    <path d="M4.75 2.25h6.5V6.5a3.25 3.25 0 0 1-6.5 0zM4.75 3.75h-2.5v.75A2.5 2.5 0 0 0 4.75 7M11.25 3.75h2.5v.75a2.5 2.5 0 0 1-2.5 2.5M8 9.75v3.75M5.5 13.5h5" />
  ),
  user: (
    <>
      <circle cx="8" cy="5" r="2.75" />
      <path d="M2.75 13.75a5.25 5.25 0 0 1 10.5 0" />
    </>
  ),
  browser: (
    <>
      {disc}
      <path d="M1.75 8h12.5M8 1.75c1.75 1.75 2.6 3.9 2.6 6.25S9.75 12.5 8 14.25C6.25 12.5 5.4 10.35 5.4 8S6.25 3.5 8 1.75z" />
    </>
  ),
  circle: <circle cx="8" cy="8" r="5" />,
  square: <rect x="3.25" y="3.25" width="9.5" height="9.5" rx="1.5" />,
  minus: <path d="M3 8h10" />,
  power: <path d="M8 2v5.5M4.75 4.25a5 5 0 1 0 6.5 0" />,
  camera: (
    <>
      <path d="M3.25 4.75h2L6.5 3h3l1.25 1.75h2A1.25 1.25 0 0 1 14 6v5.75A1.25 1.25 0 0 1 12.75 13h-9.5A1.25 1.25 0 0 1 2 11.75V6a1.25 1.25 0 0 1 1.25-1.25z" />
      <circle cx="8" cy="8.75" r="2.25" />
    </>
  ),
  phone: (
    <>
      <rect x="4.25" y="1.75" width="7.5" height="12.5" rx="1.5" />
      <path d="M7.25 11.75h1.5" />
    </>
  ),
  sparkle: <path d="M8 2l1.6 4.4L14 8 9.6 9.6 8 14 6.4 9.6 2 8l4.4-1.6z" />,
  'arrow-right': <path d="M2.75 8h10.5M9 3.75L13.25 8 9 12.25" />,
  maximize: <path d="M9.5 6.5l4-4M10 2.5h3.5V6M6.5 9.5l-4 4M2.5 10v3.5H6" />,
  restore: <path d="M13.5 2.5l-4 4M9.5 3v3.5H13M2.5 13.5l4-4M3 9.5h3.5V13" />,
  copy: (
    <>
      <rect x="5.5" y="5.5" width="8.25" height="8.25" rx="1.5" />
      <path d="M10.5 5.5V3.75A1.5 1.5 0 0 0 9 2.25H3.75a1.5 1.5 0 0 0-1.5 1.5V9a1.5 1.5 0 0 0 1.5 1.5H5.5" />
    </>
  ),
  claude: <>{around(10, 'M10.9 12 11.1 2.1a.9.9 0 0 1 1.8 0L13.1 12z')}</>,
  codex: <>{around(6, 'M8.6 7.4V6a3.4 3.4 0 0 1 6.8 0v7.2h-1.7V6a1.7 1.7 0 0 0-3.4 0v1.4z')}</>,
  opencode: (
    <>
      <path fillRule="evenodd" d="M60 30h180v240H60zM105 75v150h90V75z" />
      <path d="M105 135h90v90h-90z" opacity=".3" />
    </>
  ),
  swap: <path d="M2.5 5h11M11 2.5L13.5 5 11 7.5M13.5 11h-11M5 8.5L2.5 11 5 13.5" />,
  sidebar: (
    <>
      {frame}
      <path d="M6 2.75v10.5" />
    </>
  ),
  'arrow-up': <path d="M8 13V3M3.75 7.25 8 3l4.25 4.25" />,
  alert: (
    <path d="M6.7 3.1a1.5 1.5 0 0 1 2.6 0l4.7 8.15a1.5 1.5 0 0 1-1.3 2.25H3.3A1.5 1.5 0 0 1 2 11.25zM8 6.25v2.5M8 11h.01" />
  ),
  'arrow-left': <path d="M13.25 8H2.75M7 3.75L2.75 8 7 12.25" />,
  terminal: (
    <>
      {frame}
      <path d="M4.5 6l2 2-2 2M8.25 10h3" />
    </>
  ),
  file: (
    <path d="M9 1.75H4.75a1.5 1.5 0 0 0-1.5 1.5v9.5a1.5 1.5 0 0 0 1.5 1.5h6.5a1.5 1.5 0 0 0 1.5-1.5V5.5zM9 1.75V5.5h3.75" />
  ),
  eye: <path d="M1.5 8S4 3.5 8 3.5 14.5 8 14.5 8 12 12.5 8 12.5 1.5 8 1.5 8zM6 8a2 2 0 1 0 4 0 2 2 0 0 0-4 0z" />,
  eyeOff: <path d="M1.5 8S4 3.5 8 3.5 14.5 8 14.5 8 12 12.5 8 12.5 1.5 8 1.5 8zM2.5 13.5l11-11" />,
  edit: <path d="M10.75 2.5l2.75 2.75-8 8H2.75V10.5zM8.75 4.5l2.75 2.75" />,
  attach: (
    <path d="M13.25 7.25l-5.4 5.4a3.2 3.2 0 0 1-4.5-4.5l5.5-5.5a2.1 2.1 0 0 1 3 3l-5.4 5.4a1.05 1.05 0 0 1-1.5-1.5l4.8-4.8" />
  ),
  send: <path d="M13.75 2.25L1.75 6.5l5 2.75 2.75 5zM13.75 2.25l-7 7" />,
  brain: (
    <path d="M8 3.75a1.9 1.9 0 0 0-3.75.25 2 2 0 0 0-1.5 3.1 2.1 2.1 0 0 0 .5 3.3A2.4 2.4 0 0 0 8 12.25a2.4 2.4 0 0 0 4.75-1.85 2.1 2.1 0 0 0 .5-3.3 2 2 0 0 0-1.5-3.1A1.9 1.9 0 0 0 8 3.75zM8 3.75v8.5" />
  ),
  diff: <path d="M8 2.5v6M5 5.5h6M5 12.5h6" />,
  pin: <path d="M5.5 2h5M6.25 2v4.25L4 9.25h8l-2.25-3V2M8 9.25V14" />,
  question: (
    <>
      {disc}
      <path d="M6.25 6.25a1.75 1.75 0 1 1 2.6 1.5c-.55.3-.85.7-.85 1.25M8 11.25h.01" />
    </>
  ),
  flag: <path d="M4 14V2.5h8.5l-2 3 2 3H4" />,
  undo: <path d="M5.5 3.5L2.75 6.25 5.5 9M2.75 6.25H9.5a3.5 3.5 0 0 1 0 7H6" />,
  bulb: <path d="M6 11c0-1.25-2-2.25-2-4.75a4 4 0 0 1 8 0c0 2.5-2 3.5-2 4.75zM6.25 13.75h3.5" />,
  'to-start': <path d="M12 3.75v8.5L6 8zM3.75 3.5v9" fill="currentColor" />,
  'step-back': <path d="M10.75 3.75v8.5L4.75 8z" fill="currentColor" />,
  'step-forward': <path d="M5.25 3.75v8.5L11.25 8z" fill="currentColor" />,
  'to-end': <path d="M4 3.75v8.5L10 8zM12.25 3.5v9" fill="currentColor" />,
  flip: <path d="M5 13.5v-11M2.5 5L5 2.5 7.5 5M11 2.5v11M8.5 11l2.5 2.5 2.5-2.5" />,
} satisfies Record<string, ReactNode>

export type IconName = keyof typeof PATHS
