import { create } from 'zustand'
import { useSettingsStore } from '#pages/model/settings'

export type SettingsSectionId =
  | 'account'
  | 'appearance'
  | 'terminal'
  | 'agents'
  | 'yelt'
  | 'network'
  | 'router'
  | 'limits'
  | 'browser'
  | 'notifications'
  | 'voice'
  | 'hotkeys'
  | 'plugins'
  | 'extensions'
  | 'privacy'
  | 'about'

interface SettingsScreen {
  open: boolean
  section: SettingsSectionId
  /** The main view stays beside the screen, so that a change of appearance shows. */
  peek: boolean
  /** It was to be closed, and stayed open for what can't be saved. */
  refused: boolean
  set(open: boolean, section?: SettingsSectionId): void
  setSection(section: SettingsSectionId): void
  setPeek(peek: boolean): void
}

/** Beside the settings, the panes of a small window would have no room for themselves. */
export const fitsBeside = (): boolean => innerWidth > 1200

export const useSettingsOpen = create<SettingsScreen>()((set) => ({
  open: false,
  section: 'account',
  peek: false,
  refused: false,
  set: (open, section) =>
    set((before) => ({
      open,
      refused: false,
      section: section ?? before.section,
      peek: open && section === 'appearance' && fitsBeside(),
    })),
  setSection: (section) => set({ section }),
  setPeek: (peek) => set({ peek }),
}))

/** Without a section, the one shown last. */
export const openSettings = (section?: SettingsSectionId): void => useSettingsOpen.getState().set(true, section)

/** Many fields are saved when they are left, and one that goes with its screen never is. */
function leaveField(): void {
  if (useSettingsOpen.getState().open) document.querySelector<HTMLElement>('.settings :focus')?.blur()
}

export function closeSettings(): void {
  leaveField()
  useSettingsOpen.getState().set(false)
}

/**
 * Stays open when the settings can't be saved: the user still sees what is not kept. Who wants to leave once more has to get
 * to his agents: the settings keep their changes and try again.
 */
export async function closeSettingsAndFlush(): Promise<void> {
  leaveField()
  try {
    await useSettingsStore.getState().flush()
  } catch (error) {
    console.error('[settings] настройки не сохранены:', error)
    const { open, refused } = useSettingsOpen.getState()
    if (open && !refused) {
      useSettingsOpen.setState({ refused: true })
      return
    }
  }
  closeSettings()
}

export async function toggleSettings(): Promise<void> {
  if (useSettingsOpen.getState().open) await closeSettingsAndFlush()
  else openSettings()
}
