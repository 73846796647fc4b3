const PASTE_START = '\x1b[200~'
const PASTE_END = '\x1b[201~'

/** Longer texts are taken as a paste by agent programs anyway, and typed ones would trigger their key bindings. */
const MAX_TYPED = 200

/** Agent programs swallow an Enter that comes together with a paste. */
const PASTE_ENTER_DELAY_MS = 120

const needsPasteFrame = (text: string): boolean => text.length > MAX_TYPED || /[\r\n]/.test(text)

/** Frames a text as one paste. Outside text must not end the paste early: what follows would be run. */
function wrapBracketedPaste(text: string): string {
  let body = text
  // taking a marker out can join its neighbours to a new one
  while (body.includes(PASTE_END)) body = body.replaceAll(PASTE_END, '')
  return PASTE_START + body + PASTE_END
}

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
