import { lazyView } from '#pages/kit/ui'
import { toggleSettings } from '#pages/model/modes'
import type { PagePart } from '#pages/model/parts'
import { FirstSteps } from './first-steps.tsx'
import { SidebarSettingsNav } from './nav/settings-nav.tsx'
import { SettingsView } from './settings-view.tsx'

export const settingsPart: PagePart = {
  // Only the single pages load on demand: the screen takes the focus at once, so that no Escape goes to an agent.
  screens: { settings: SettingsView },
  layers: { firstSteps: { View: FirstSteps, early: true, failure: 'Окно дало сбой' } },
  sidebarSections: { settings: { order: 0, shownIn: ['settings'], View: SidebarSettingsNav } },
  settingsPages: {
    appearance: lazyView(async () => (await import('./appearance/appearance-page.tsx')).AppearancePage),
    terminal: lazyView(async () => (await import('./terminal/terminal-page.tsx')).TerminalPage),
    agents: lazyView(async () => (await import('./agents-page.tsx')).AgentsPage),
    notifications: lazyView(async () => (await import('./notifications-page.tsx')).NotificationsPage),
    hotkeys: lazyView(async () => (await import('./hotkeys/hotkeys-page.tsx')).HotkeysPage),
    privacy: lazyView(async () => (await import('./privacy-page.tsx')).PrivacyPage),
    about: lazyView(async () => (await import('./about-page.tsx')).AboutPage),
  },
  actions: { settings: () => void toggleSettings() },
}
