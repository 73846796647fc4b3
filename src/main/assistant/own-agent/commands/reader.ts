import { END, GAP } from './words.ts'

/** Reads a folded phrase word by word, so that at the end one knows whether any word was left out. */
export class Reader {
  private at = 0

  constructor(private readonly text: string) {}

  /** Goes on behind the words that come next, if these are they. */
  take(words: string): RegExpExecArray | undefined {
    const found = this.look(`${GAP}(?:${words})${END}`)
    if (found) this.at += found[0].length
    return found
  }

  /** What comes next, down to the last sign. */
  look(pattern: string): RegExpExecArray | undefined {
    const next = new RegExp(pattern, 'y')
    next.lastIndex = this.at
    return next.exec(this.text) ?? undefined
  }

  /** Stays where it is unless something was read. */
  attempt<Found>(read: () => Found | undefined): Found | undefined {
    const { at } = this
    const found = read()
    if (found === undefined) this.at = at
    return found
  }

  isAtEnd(): boolean {
    return this.look(`${GAP}[\\s.!?…)]*$`) !== undefined
  }

  position(): number {
    return this.at
  }
}
