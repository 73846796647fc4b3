import type { ILink, Terminal } from '@xterm/xterm'
import { openLink } from '#pages/model/browser'
import type { Ended } from '../support/types.ts'
import { computeCandidates, type LinkCandidate, type LinkVariant } from './candidates.ts'
import { makeCache, type PathCache } from './path-cache.ts'
import { createMenuController, type PathTarget } from './path-menu.tsx'
import { groupAt, type RowGroup } from './rows.ts'

/** A prompt may be longer than a line of output with a link. */
const MAX_INPUT_ROWS = 64

/** A link that leads somewhere. */
interface Winner {
  variant: LinkVariant
  /** Absent for an address. */
  file?: PathTarget
}

async function settle({ base, alts }: LinkCandidate, cache: PathCache, cwd: string): Promise<Winner | undefined> {
  const found = await cache.resolve(base.text, cwd)
  const winner = (variant: LinkVariant, { path, isDir }: { path: string; isDir: boolean }): Winner => ({
    variant,
    file: { path: path || variant.text, isDir, line: variant.line },
  })
  if (found.exists && !found.isDir) return winner(base, found)
  const longer = await Promise.all(alts.map((alt) => cache.resolve(alt.text, cwd)))
  const place = longer.findIndex(({ exists }) => exists)
  if (place >= 0) return winner(alts[place]!, longer[place]!)
  return found.exists ? winner(base, found) : undefined
}

/** Where the pane's program works holds for so long: a look at it costs as much as one at all processes. */
const FOLDER_MS = 2000

/** Of readings that overlap the first one stays, and of two that begin at one place the longer one. */
function withoutOverlaps(winners: readonly Winner[]): Winner[] {
  const sorted = [...winners].sort(({ variant: a }, { variant: b }) => a.start - b.start || b.end - a.end)
  let end = 0
  return sorted.filter(({ variant }) => {
    if (variant.start < end) return false
    end = variant.end
    return true
  })
}

/** Lines of the prompt that is being typed. */
function inputRows(term: Terminal): RowGroup {
  const { baseY, cursorY } = term.buffer.active
  return groupAt(term, baseY + cursorY, MAX_INPUT_ROWS)
}

/**
 * Makes the addresses and the existing paths in a terminal's output clickable. `runsAgent`: its program leaves plain clicks on
 * them to us, though it may read the mouse.
 */
export function registerTerminalLinks(
  term: Terminal,
  cwd: () => string,
  paneId: string,
  runsAgent: () => boolean,
): Ended {
  const cache = makeCache()
  const menu = createMenuController(paneId)
  let disposed = false
  let place = { at: Number.NEGATIVE_INFINITY, folder: Promise.resolve('') }

  /** A command names its files from where it was run; what was printed before the user went there, from the pane's folder. */
  async function folders(): Promise<string[]> {
    const now = performance.now()
    if (now - place.at > FOLDER_MS) place = { at: now, folder: yelto.ptyFolder(paneId).catch(() => '') }
    return [...new Set([(await place.folder) || cwd(), cwd()])]
  }

  async function settleInPane(candidate: LinkCandidate): Promise<Winner | undefined> {
    if (candidate.kind === 'url') return { variant: candidate.base }
    for (const folder of await folders()) {
      const winner = await settle(candidate, cache, folder)
      if (winner) return winner
    }
  }

  const linkOf = ({ variant, file }: Winner): ILink => ({
    text: variant.text,
    range: variant.range,
    decorations: { pointerCursor: true, underline: true },
    activate(event) {
      // The click ended a selection.
      if (term.hasSelection()) return
      const isPlain = !event.ctrlKey && !event.metaKey && !event.shiftKey
      // The program has taken the click.
      if (isPlain && term.modes.mouseTrackingMode !== 'none' && !runsAgent()) return
      event.preventDefault()
      if (file) menu.show(event.clientX, event.clientY, file)
      else openLink(variant.text, { paneId, invert: event.ctrlKey || event.metaKey })
    },
  })

  async function linksOf(lineNumber: number): Promise<ILink[]> {
    const input = inputRows(term)
    if (lineNumber - 1 >= input.from && lineNumber - 1 <= input.to) return []
    const winners = await Promise.all(computeCandidates(lineNumber, term, input).map(settleInPane))
    return withoutOverlaps(winners.filter((winner) => winner !== undefined))
      .filter(({ variant }) => variant.here)
      .map(linkOf)
  }

  const provider = term.registerLinkProvider({
    provideLinks(lineNumber, answer) {
      if (disposed) {
        answer(undefined)
        return
      }
      linksOf(lineNumber).then(
        (links) => answer(disposed || links.length === 0 ? undefined : links),
        // A line that can't be read has no links.
        () => answer(undefined),
      )
    },
  })

  return {
    dispose() {
      disposed = true
      menu.close()
      provider.dispose()
    },
  }
}
