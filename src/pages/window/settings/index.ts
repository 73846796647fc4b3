export { SettingNumber, SettingPicker, SettingText, SettingToggle } from './setting-controls.tsx'
