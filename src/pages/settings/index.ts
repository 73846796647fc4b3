import { AboutPage } from './about-page.tsx'
import { AgentsPage } from './agents-page.tsx'
import { AppearancePage } from './appearance/appearance-page.tsx'
import { HotkeysPage } from './hotkeys/hotkeys-page.tsx'
import { NotificationsPage } from './notifications-page.tsx'
import { PrivacyPage } from './privacy-page.tsx'
import { addSettingsPage } from './sections.ts'
import { TerminalPage } from './terminal/terminal-page.tsx'

addSettingsPage('appearance', AppearancePage)
addSettingsPage('terminal', TerminalPage)
addSettingsPage('agents', AgentsPage)
addSettingsPage('notifications', NotificationsPage)
addSettingsPage('hotkeys', HotkeysPage)
addSettingsPage('privacy', PrivacyPage)
addSettingsPage('about', AboutPage)

export { ConfirmButton, type ConfirmButtonProps } from './controls/confirm-button.tsx'
export { Field, type FieldProps, Group, Hint } from './controls/layout.tsx'
export { NumInput, type NumInputProps } from './controls/num-input.tsx'
export { Picker, type PickerProps } from './controls/picker.tsx'
export { Toggle, type ToggleProps } from './controls/toggle.tsx'
export { Onboarding } from './onboarding/onboarding.tsx'
export { addSettingsPage, hasSettingsPage, type SettingsPageProps } from './sections.ts'
export { SettingsView } from './settings-view.tsx'
