import type { AppSettings } from '#shared/programs/settings'

export type UiMode = AppSettings['uiMode']

/** In the order of the mode switch. */
export const MODES: readonly { id: UiMode; label: string; hint: string; action: string }[] = [
  {
    id: 'agent',
    label: 'Agent',
    hint: 'YeltoAgent: задачи, управление приложением и команда агентов',
    action: 'mode-agent',
  },
  {
    id: 'code',
    label: 'Code',
    hint: 'Папка проекта: терминалы, браузер, файлы — и вперёд',
    action: 'mode-code',
  },
  { id: 'chat', label: 'Chat', hint: 'Тред поверх воркспейса, без терминала', action: 'mode-chat' },
]

export const DEFAULT_MODE: UiMode = 'code'

export const isUiMode = (value: unknown): value is UiMode => MODES.some(({ id }) => id === value)

export function modeIndex(mode: string): number {
  const index = MODES.findIndex(({ id }) => id === mode)
  return index < 0 ? modeIndex(DEFAULT_MODE) : index
}

/** Goes round at both ends. */
export function stepMode(mode: string, delta: number): UiMode {
  const index = (modeIndex(mode) + delta) % MODES.length
  return MODES.at(index)?.id ?? DEFAULT_MODE
}

/** What the window shows; `screen` is the workspace store's. */
export function resolveMainView<Screen extends string>(window: {
  mode: UiMode
  screen: Screen
  settingsOpen: boolean
  popout: boolean
}): Screen | 'workspace' | 'settings' | 'agent' | 'chat' {
  if (window.popout) return 'workspace'
  if (window.settingsOpen) return 'settings'
  return window.mode === 'code' ? window.screen : window.mode
}
