import { serialQueue } from '#shared/base'
import { PASTE_END, PASTE_START } from '#shared/programs/terminals'

/** Takes out what a terminal would obey: all control characters but tab and line ends. */
export const sanitizePaste = (text: string): string => text.replace(/[\x00-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f]/g, '')

/** A text to type into a program as one piece: its line ends must not submit it. */
export function wrapPaste(text: string): string {
  const clean = sanitizePaste(text)
  return /[\r\n]/.test(clean) ? PASTE_START + clean + PASTE_END : clean
}

/** How long the widget's text field may bring a text that the pane has pasted itself. */
const PASTE_DEDUP_MS = 2000
const KEEP = 4
/** Shorter texts lie inside a longer one by chance. */
const MIN_CONTAINS_LEN = 3

const norm = (text: string): string => text.replace(/\r\n?/g, '\n')

/** The pane's own recent pastes. */
export class PasteDedup {
  private recent: { text: string; at: number }[] = []

  note(text: string, now: number): void {
    if (text) this.recent = [{ text: norm(text), at: now }, ...this.recent].slice(0, KEEP)
  }

  isDuplicate(text: string, now: number): boolean {
    if (!text) return false
    const wanted = norm(text)
    return this.recent.some(
      ({ text: pasted, at }) =>
        now - at <= PASTE_DEDUP_MS &&
        (pasted === wanted || (wanted.length >= MIN_CONTAINS_LEN && pasted.includes(wanted))),
    )
  }
}

/** Runs the clipboard actions of one terminal strictly one after another. */
export class TerminalClipboardQueue {
  private readonly actions = serialQueue()
  private readonly onError: (error: unknown) => void

  constructor(onError: (error: unknown) => void) {
    this.onError = onError
  }

  run(action: () => unknown): void {
    this.actions.run(action).catch(this.onError)
  }
}
