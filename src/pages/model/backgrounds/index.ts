export { BUILTIN_BACKGROUNDS } from './builtin.ts'
export { BACKGROUND_NONE, backgroundName, resolveBackground } from './choice.ts'
export { BackgroundPicker } from './picker.tsx'
export { useBackgroundStyle } from './style.ts'
