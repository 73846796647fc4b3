import type { MainCanvasAutoCount, PaneKind, TerminalKind } from './types.ts'

const TERMINAL_KINDS: readonly TerminalKind[] = ['shell', 'claude', 'codex', 'custom']

export const isTerminalKind = (kind: PaneKind): kind is TerminalKind =>
  (TERMINAL_KINDS as readonly PaneKind[]).includes(kind)

/** The title of a pane that nobody named. */
export const AGENT_TITLES: Readonly<Record<PaneKind, string>> = {
  shell: 'Терминал',
  claude: 'Claude',
  codex: 'Codex',
  custom: 'Команда',
  community: 'Чат и игры',
  browser: 'Браузер',
  files: 'Файлы',
  phone: 'Телефон',
  media: 'Медиа',
}

const KIND_SIZES: Partial<Record<PaneKind, { w: number; h: number }>> = {
  browser: { w: 960, h: 640 },
  phone: { w: 400, h: 780 },
  media: { w: 820, h: 600 },
  community: { w: 420, h: 640 },
}

/** Preferred canvas window of a kind; the others are sized by terminal cells. */
export const kindSize = (kind: PaneKind): { w: number; h: number } | undefined => KIND_SIZES[kind]

/** Window of a pane that comes without a geometry. */
export const DEFAULT_W = 580
export const DEFAULT_H = 380

/** How many panes the main canvas may show in auto mode. */
export const AUTO_COUNTS: readonly MainCanvasAutoCount[] = [4, 6, 9, 12]
export const AUTO_DEFAULT_COUNT: MainCanvasAutoCount = 6
