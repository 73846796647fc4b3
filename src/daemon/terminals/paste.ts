import { PASTE_END, PASTE_START } from '#shared/programs/terminals'

/** Longer texts are taken as a paste by agent programs anyway, and typed ones would trigger their key bindings. */
const MAX_TYPED = 200

/** Agent programs swallow an Enter that comes together with a paste. */
const PASTE_ENTER_DELAY_MS = 120

const needsPasteFrame = (text: string): boolean => text.length > MAX_TYPED || /[\r\n]/.test(text)

/**
 * Taking a marker out can join its neighbours to a new one. A text that is made for that may hide thousands of them in
 * one another, so it is gone through once, letter by letter.
 */
function withoutPasteEnds(text: string): string {
  const plain = text.replaceAll(PASTE_END, '')
  if (!plain.includes(PASTE_END)) return plain
  const kept: string[] = []
  for (const letter of plain) {
    kept.push(letter)
    if (letter === '~' && kept.slice(-PASTE_END.length).join('') === PASTE_END) kept.length -= PASTE_END.length
  }
  return kept.join('')
}

/** Frames a text as one paste. Outside text must not end the paste early: what follows would be run. */
const wrapBracketedPaste = (text: string): string => PASTE_START + withoutPasteEnds(text) + PASTE_END

/** Types texts of the application into one program. */
export class TextTyper {
  private enterTimer: NodeJS.Timeout | undefined

  constructor(private readonly write: (data: string) => void) {}

  send(text: string, enter: boolean): void {
    if (!needsPasteFrame(text)) {
      this.write(enter ? `${text}\r` : text)
      return
    }
    this.write(wrapBracketedPaste(text))
    if (!enter) return
    clearTimeout(this.enterTimer)
    this.enterTimer = setTimeout(() => this.write('\r'), PASTE_ENTER_DELAY_MS)
  }

  cancel(): void {
    clearTimeout(this.enterTimer)
  }
}
