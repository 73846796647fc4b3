export { moveSound } from './move-sound.ts'
export { setSoundOn, soundOn } from './switch.ts'
export { playSound } from './synth.ts'
