import { useLoad } from '#pages/kit/ui'

// What the user imported; each list follows every import and deletion. Views show no failure of these: the built-in
// choices work without them.

const listBackgrounds = () => yelto.backgroundsList()
const watchBackgrounds = (changed: () => void) => yelto.onBackgroundsChanged(changed)
export const useOwnBackgrounds = () => useLoad(listBackgrounds, { watch: watchBackgrounds })

const listSounds = () => yelto.soundsList()
const watchSounds = (changed: () => void) => yelto.onSoundsChanged(changed)
export const useOwnSounds = () => useLoad(listSounds, { watch: watchSounds })
