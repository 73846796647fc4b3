import { viewerKind } from '#pages/kit/links'
import { commonTable } from '#pages/kit/system'

/** By path: where playback was, in whichever window. */
export const positions = commonTable<number>('media-positions')

/** By path: when it last played, or the user did something with it, in whichever window. */
export const used = commonTable<number>('media-used')

/** A playing file tells its time at least four times a second, and other windows hear of it a moment later. */
const TOLD_WITHIN_MS = 2000
/** A PDF doesn't tell that it is read: only of a press now and then. */
const READ_MS = 10 * 60_000

/** Another file in its place would stop the film, or lose the page at which the user is. */
export const isInUse = (path: string): boolean =>
  Date.now() - (used.get(path) ?? 0) < (viewerKind(path) === 'pdf' ? READ_MS : TOLD_WITHIN_MS)
