import { isNetworkPath } from '#shared/base'
import { ALT_LINE_TAIL, ALT_WORD, EMAIL_RE, HAS_EXT, MAIN_RE, QUOTED_RE } from './patterns.ts'
import { type PlaceInFile, splitLineSuffix, trimTrailing } from './trim.ts'

/** A longer reading of a path, which goes on past blanks. */
export interface PathReading extends PlaceInFile {
  /** Offset in the searched text, exclusive. */
  end: number
}

export interface LinkSpan extends PlaceInFile {
  kind: 'url' | 'path'
  /** Offsets in the searched text; `end` is exclusive. */
  start: number
  end: number
  /** Longest first; each begins where the span does. */
  alts?: PathReading[]
}

/** Shorter finds are abbreviations. */
const MIN_LEN = 4
const MAX_SPANS = 24
/** Longer texts would hold the page up. */
const MAX_TEXT = 200_000
const MAX_ALT_WORDS = 4
const MAX_ALT_LEN = 400

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0] ?? ''
}

/** Readings of a path that go on past the blank at its end, as folder names with blanks do. */
function pathAlts(text: string, start: number, end: number): PathReading[] {
  const readings: PathReading[] = []
  let at = end
  for (let step = 0; step < MAX_ALT_WORDS; step++) {
    const word = matchAt(ALT_WORD, text, at)
    if (!word) break
    at += word.length
    const reading = text.slice(start, at) + matchAt(ALT_LINE_TAIL, text, at)
    if (reading.length > MAX_ALT_LEN) break
    const place = splitLineSuffix(trimTrailing(reading))
    if (!readings.some((known) => known.text === place.text)) {
      readings.push({ ...place, end: start + place.text.length })
    }
  }
  return readings.reverse()
}

/** Finds web addresses and what may be file paths, in text order. */
export function findLinkSpans(text: string): LinkSpan[] {
  const spans: LinkSpan[] = []
  const taken: { start: number; end: number }[] = []
  if (!text || text.length > MAX_TEXT) return spans

  function add(span: LinkSpan): void {
    const { start, end } = span
    if (span.text.length < MIN_LEN || taken.some((other) => start < other.end && other.start < end)) return
    taken.push({ start, end })
    spans.push(span)
  }

  function addUrl(raw: string, at: number): void {
    const url = trimTrailing(raw)
    add({ kind: 'url', text: url, start: at, end: at + url.length })
  }

  function addPath(raw: string, at: number, quoted: boolean): void {
    const trimmed = trimTrailing(raw)
    if (EMAIL_RE.test(trimmed)) return
    if (isNetworkPath(trimmed)) {
      // No part of it may become a link either.
      taken.push({ start: at, end: at + raw.length })
      return
    }
    const place = splitLineSuffix(trimmed)
    const whole = place.text === raw
    // Addresses of files write a drive as "/C:/".
    const path = /^\/[a-z]:[\\/]/i.test(place.text) ? place.text.slice(1) : place.text
    const start = at + raw.indexOf(path)
    const span: LinkSpan = { kind: 'path', ...place, text: path, start, end: start + path.length }
    if (!quoted && whole && /[\\/]/.test(raw) && !HAS_EXT.test(raw)) {
      const alts = pathAlts(text, start, at + raw.length)
      if (alts.length > 0) span.alts = alts
    }
    add(span)
  }

  for (const { 2: path = '', index } of text.matchAll(QUOTED_RE)) {
    if (spans.length === MAX_SPANS) break
    addPath(path, index + 1, true)
  }
  for (const { 0: raw, 1: url, index } of text.matchAll(MAIN_RE)) {
    if (spans.length === MAX_SPANS) break
    if (url) addUrl(url, index)
    else addPath(raw, index, false)
  }
  return spans.sort((a, b) => a.start - b.start)
}
