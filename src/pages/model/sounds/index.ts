export { soundName } from './choice.ts'
export { audioOutput, playSound } from './player.ts'
export { BUILTIN_SOUNDS } from './presets.ts'
export { SoundPicker } from './sound-picker.tsx'
