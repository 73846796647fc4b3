import type { Box } from '#shared/screenshots'
import { maskText, mergeMatches, type SecretMatch } from '#shared/secrets'
import type { ReadLine } from './auto-masks.ts'

/** A mask that reaches no further into a word lies beside it: the user draws them larger than what he covers. */
const MARGIN_X = 4
const MARGIN_Y = 2

/** How much of the stretch `from`, `length` the other one takes. */
const overlap = (from: number, length: number, otherFrom: number, otherLength: number): number =>
  Math.min(from + length, otherFrom + otherLength) - Math.max(from, otherFrom)

const covers = (mask: Box, { x, y, w, h }: Box): boolean =>
  overlap(x, w, mask.x, mask.w) > Math.min(MARGIN_X, w / 2) && overlap(y, h, mask.y, mask.h) > Math.min(MARGIN_Y, h / 2)

/**
 * The line as it may leave with the picture: with bullets for secrets, and for every word that the user has covered.
 * Where the places of words are not known, that is the whole line.
 */
export function shownText({ text, secrets, words, x, y, w, h }: ReadLine, masks: readonly Box[]): string {
  const parts = words ?? [{ start: 0, end: text.length, x, w }]
  const covered = parts
    .filter((part) => masks.some((mask) => covers(mask, { x: part.x, y, w: part.w, h })))
    .map(({ start, end }): SecretMatch => ({ id: 'covered', title: '', start, end, value: text.slice(start, end) }))
  return maskText(text, mergeMatches([...secrets, ...covered]))
}
