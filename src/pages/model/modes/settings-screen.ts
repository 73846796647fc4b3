import { create } from 'zustand'
import { isPopoutWindow } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { setUiMode } from './chrome.ts'

interface SettingsScreen {
  open: boolean
  section: string
  /** The main view stays beside the screen, so that a change of appearance shows. */
  peek: boolean
  set(open: boolean, section?: string): void
  setSection(section: string): void
  setPeek(peek: boolean): void
}

export const useSettingsOpen = create<SettingsScreen>()((set) => ({
  open: false,
  section: 'account',
  peek: false,
  set: (open, section) =>
    set((before) => ({ open, section: section ?? before.section, peek: open && section === 'appearance' })),
  setSection: (section) => set({ section }),
  setPeek: (peek) => set({ peek }),
}))

/** Without a section, the one shown last. */
export const openSettings = (section?: string): void => useSettingsOpen.getState().set(true, section)

export const closeSettings = (): void => useSettingsOpen.getState().set(false)

/** Stays open when the settings can't be saved: the user still sees what is not kept. */
export async function closeSettingsAndFlush(): Promise<void> {
  try {
    await useSettingsStore.getState().flush()
  } catch (error) {
    console.error('[settings] настройки не сохранены:', error)
    return
  }
  closeSettings()
}

export async function toggleSettings(): Promise<void> {
  if (useSettingsOpen.getState().open) await closeSettingsAndFlush()
  else openSettings()
}

/** Leaves the other modes and the settings screen, so that a workspace can be seen. */
export function showCodeScreen(): void {
  if (isPopoutWindow()) return
  setUiMode('code')
  const { open, peek } = useSettingsOpen.getState()
  if (open && !peek) void closeSettingsAndFlush()
}
