/** More than the output that can arrive while a buffer is on its way. */
const MAX_OVERLAP = 65_536

/** How many characters `before` ends with that `after` begins with. */
export function overlapLength(before: string, after: string): number {
  const max = Math.min(before.length, after.length, MAX_OVERLAP)
  const end = before.slice(before.length - max)
  // The border table of the wanted beginning: every character is looked at once, also in a screen full of blanks.
  const borders = new Int32Array(max)
  for (let at = 1, length = 0; at < max; at++) {
    while (length > 0 && after.charCodeAt(at) !== after.charCodeAt(length)) length = borders[length - 1] ?? 0
    if (after.charCodeAt(at) === after.charCodeAt(length)) length++
    borders[at] = length
  }
  let matched = 0
  for (let at = 0; at < max; at++) {
    while (matched > 0 && end.charCodeAt(at) !== after.charCodeAt(matched)) matched = borders[matched - 1] ?? 0
    if (end.charCodeAt(at) === after.charCodeAt(matched)) matched++
  }
  return matched
}
