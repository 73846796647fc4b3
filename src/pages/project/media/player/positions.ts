import { commonTable } from '#pages/kit/system'

/** By path: where playback was, in whichever window. */
export const positions = commonTable<number>('media-positions')

/** By path: when it was last seen playing, in whichever window. */
export const played = commonTable<number>('media-played')

/** A playing file tells its time at least four times a second, and other windows hear of it a moment later. */
const TOLD_WITHIN_MS = 2000

export const isPlaying = (path: string): boolean => Date.now() - (played.get(path) ?? 0) < TOLD_WITHIN_MS
