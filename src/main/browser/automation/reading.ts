// Reads a page with all its frames.

import { type Documents, FRAME_DEPTH, type PageDocument, troubleError } from './documents.ts'
import { BrowserCommandError, type ReplayTarget, type SnapshotOptions, type SnapshotResult } from './types.ts'

/** About 15,000 tokens: more would fill an agent's memory with one page. */
const SNAPSHOT_LENGTH = 60_000
/** Longer pages are made by machines for machines. */
const WHOLE_LENGTH = 20_000_000
const MAX_TARGETS = 3000
const NAMED_ALIKE = 4
const ROOT = 'document.documentElement'

interface Reading {
  lines: string[]
  omitted: number
}

async function linesOf(
  documents: Documents,
  document: PageDocument,
  start: string,
  most: number,
  depth = 0,
): Promise<Reading> {
  const { lines, omitted, frames } = await document.reading(() => document.outline(start, most))
  const all: Reading = { lines: [], omitted }
  let from = 0
  for (const frame of depth < FRAME_DEPTH ? frames : []) {
    all.lines.push(...lines.slice(from, frame.after + 1))
    from = frame.after + 1
    const inner = await documents.inFrame(document, frame.number)
    // The frame may go while it is read.
    const read = inner && (await linesOf(documents, inner, ROOT, most, depth + 1).catch(() => undefined))
    all.lines.push(...(read?.lines ?? []).map((line) => ' '.repeat(frame.depth + 1) + line))
    all.omitted += read?.omitted ?? 0
  }
  all.lines.push(...lines.slice(from))
  return all
}

/** The whole page, or what lies in one element. */
export async function readSnapshot(
  documents: Documents,
  { ref, from = 0 }: SnapshotOptions,
): Promise<Pick<SnapshotResult, 'text' | 'omitted'>> {
  // What was read before has to be gone through again.
  const most = from > 0 ? WHOLE_LENGTH : SNAPSHOT_LENGTH
  const { lines: all, omitted } = ref
    ? await documents.withRef(ref, async (document, number) => {
        if (!(await document.call('reach', 'isThere', number))) throw troubleError(ref, { trouble: 'stale' })
        return linesOf(documents, document, document.element(number), most)
      })
    : await documents.withMain((document) => linesOf(documents, document, ROOT, most))
  const lines = all.slice(from)
  // Together the frames may have more than each of them.
  let length = 0
  const tooMany = lines.findIndex((line) => {
    length += line.length + 1
    return length > SNAPSHOT_LENGTH
  })
  const shown = tooMany < 0 ? lines : lines.slice(0, tooMany)
  return { text: shown.join('\n'), omitted: omitted + lines.length - shown.length }
}

type Located = ReplayTarget & { ref: string }

async function targetsIn(
  documents: Documents,
  document: PageDocument,
  most: number,
  wanted?: ReplayTarget,
  depth = 0,
): Promise<Located[]> {
  const { found } = await document.reading(() => document.call('outline', 'targets', most, wanted))
  const all: Located[] = []
  for (const each of found) {
    if ('role' in each) all.push({ role: each.role, name: each.name, ref: `${document.prefix}${each.number}` })
    else if (depth < FRAME_DEPTH) {
      const inner = await documents.inFrame(document, each.frame)
      if (inner) all.push(...(await targetsIn(documents, inner, most, wanted, depth + 1).catch(() => [])))
    }
  }
  return all
}

/** The elements that a saved check can name, in the order of the page. */
export async function readTargets(documents: Documents): Promise<ReplayTarget[]> {
  const found = await documents.withMain((document) => targetsIn(documents, document, MAX_TARGETS))
  return found.slice(0, MAX_TARGETS).map(({ role, name }) => ({ role, name }))
}

export async function findTarget(documents: Documents, target: ReplayTarget): Promise<string> {
  const found = await documents.withMain((document) => targetsIn(documents, document, MAX_TARGETS, target))
  if (found.length === 1) return found[0]!.ref
  const what = `${target.role} «${target.name}»`
  throw new BrowserCommandError(
    'bad_ref',
    found.length > 1 ? `${what}: на странице несколько таких` : `${what}: на странице такого нет`,
  )
}

/** The ref of the only element on which this is written, if any. "Заказ 7 > Удалить": the one next to that other text. */
export async function findByText(documents: Documents, given: string): Promise<string | undefined> {
  const [text = '', around = ''] = given
    .split(' > ')
    .map((part) => part.trim().replace(/^["«]|["»]$/g, ''))
    .reverse()
  if (!text) throw new BrowserCommandError('bad_ref', 'нужен ref: e12 из browser_snapshot или надпись на элементе')
  const found: { ref: string; around: string }[] = []
  for await (const document of documents.all()) {
    const named = await document.reading(() => document.call('outline', 'named', text, around, NAMED_ALIKE))
    found.push(...named.found.map(({ number, around }) => ({ ref: `${document.prefix}${number}`, around })))
  }
  if (found.length < 2) return found[0]?.ref
  const places = found.slice(0, NAMED_ALIKE).map(({ ref, around }) => `${ref} в «${around}»`)
  throw new BrowserCommandError('bad_ref', `«${text.slice(0, 80)}» на странице не одно: ${places.join('; ')}`)
}

export async function hasText(documents: Documents, text: string, beyondTyped: boolean): Promise<boolean> {
  for await (const document of documents.all()) {
    // It may be left in this very moment.
    const read = await document
      .reading(() => document.call('outline', 'hasText', text, beyondTyped))
      .catch(() => undefined)
    if (read?.found) return true
  }
  return false
}
