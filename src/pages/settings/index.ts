export { SettingPicker, SettingText, SettingToggle } from './setting-controls.tsx'
