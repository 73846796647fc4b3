import type { IconName } from '#pages/kit/icons'

export type Section = 'Ждут вас' | 'Панели' | 'Воркспейсы' | 'Промпты' | 'Сессии' | 'Чаты' | 'Расширения' | 'Действия'

/** A row of the palette. */
export interface PaletteEntry {
  id: string
  section: Section
  label: string
  /** Found by them, too. */
  keywords?: string
  /** The second, dimmer text. */
  sub?: string
  /** At the right end; the search leaves it out. */
  hint?: string
  /** Can't run now; `sub` says why. */
  disabled?: boolean
  icon?: IconName
  color?: string
  /** Runs once the palette is closed. */
  run(): void
}
