import { commonTable } from '#pages/kit/system'

/** By path: where playback was, in whichever window. */
export const positions = commonTable<number>('media-positions')
