import { playSound } from '#pages/model/sounds'

/** Plays what the main process calls the user with. It asks the main window alone, however many show the pane. */
export const playCallSounds = (): (() => void) => yelto.onNotifySound(({ choice, volume }) => playSound(choice, volume))
