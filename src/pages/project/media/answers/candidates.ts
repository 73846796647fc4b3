import { findLinkSpans, isPagePath, type LinkSpan, viewerKind, withDecoded } from '#pages/kit/links'

/** "media" shows in the workspace's media pane, "page" in a browser pane. */
export type ShownKind = 'media' | 'page'

/** A file that an answer may mean, by the ways to read its name, the likeliest first. */
export interface Candidate {
  kind: ShownKind
  variants: readonly string[]
}

const SHOWN_BY_THEMSELVES = ['image', 'video', 'audio']
/** An answer that lists a whole folder is no wish to see all of it. */
const MAX_PER_TURN = 12
const ABSOLUTE = /^(?:\/?[a-z]:[\\/]|~[\\/]|\/)/i

export function shownKind(text: string): ShownKind | undefined {
  if (SHOWN_BY_THEMSELVES.includes(viewerKind(text) ?? '')) return 'media'
  return isPagePath(text) && ABSOLUTE.test(text) ? 'page' : undefined
}

function candidateOf({ text, alts = [] }: LinkSpan): Candidate | undefined {
  const readings = [...alts.map((reading) => reading.text), text]
  const kind = readings.map(shownKind).find((found) => found !== undefined)
  return kind && { kind, variants: readings.filter((reading) => shownKind(reading) === kind).flatMap(withDecoded) }
}

/** What an agent's answer may want to show. */
export function shownCandidates(text: string): Candidate[] {
  const found = new Map<string, Candidate>()
  for (const span of findLinkSpans(text)) {
    const candidate = span.kind === 'path' ? candidateOf(span) : undefined
    if (candidate) found.set(candidate.variants.join('\n'), candidate)
  }
  return [...found.values()].slice(0, MAX_PER_TURN)
}
