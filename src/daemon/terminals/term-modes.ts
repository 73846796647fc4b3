export interface TermModes {
  /** the alternate screen is shown */
  alt: boolean
  /** the active mouse-tracking mode, 0 for none */
  mouse: number
  sgrMouse: boolean
  /** bracketed paste */
  bracket: boolean
  /** reports of focus in and out */
  focus: boolean
  appCursor: boolean
  cursorHidden: boolean
}

const ALT_MODES = [1049, 1047, 47]
const MOUSE_LEVELS = [9, 1000, 1002, 1003]

/** The longest rest of a cut sequence that is kept for the next piece. */
const MAX_TAIL = 32

/** Private modes, and the resets with which the user frees a terminal from what a dead program has left on. */
const MODE_CHANGE = /\x1b(?:\[\?([\d;]+)([hl])|c|\[!p)/g
const CUT_MODE_CHANGE = /^\x1b(?:\[(?:\?[\d;]*|!)?)?$/
const FULL_RESET = '\x1bc'

const freshModes = (): TermModes => ({
  alt: false,
  mouse: 0,
  sgrMouse: false,
  bracket: false,
  focus: false,
  appCursor: false,
  cursorHidden: false,
})

/**
 * Remembers the terminal modes that a program set long ago, when the switches themselves have left the replay buffer,
 * and gives the sequence that brings a fresh terminal into them.
 */
export class TermModeTracker {
  readonly state = freshModes()
  private tail = ''

  /** Reads one piece of output, however the stream was cut. */
  feed(data: string): void {
    if (!data) return
    let text = this.tail + data
    this.tail = ''
    const lastEsc = text.lastIndexOf('\x1b')
    if (lastEsc < 0) return
    if (text.length - lastEsc <= MAX_TAIL && CUT_MODE_CHANGE.test(text.slice(lastEsc))) {
      this.tail = text.slice(lastEsc)
      text = text.slice(0, lastEsc)
    }
    for (const [sequence, params, final] of text.matchAll(MODE_CHANGE)) {
      if (params === undefined) this.reset(sequence === FULL_RESET)
      else for (const param of params.split(';')) if (param) this.apply(Number(param), final === 'h')
    }
  }

  isDirty(): boolean {
    return Object.values(this.state).some(Boolean)
  }

  /** `alt: false` leaves the alternate screen out, for a repaint from a snapshot made without it. */
  restorePrefix({ alt = true }: { alt?: boolean } = {}): string {
    const { state } = this
    // The alternate screen comes first: the frames that follow in a replay belong into it.
    return [
      alt && state.alt && '\x1b[?1049h\x1b[H',
      state.mouse && `\x1b[?${state.mouse}h`,
      state.sgrMouse && '\x1b[?1006h',
      state.bracket && '\x1b[?2004h',
      state.focus && '\x1b[?1004h',
      state.appCursor && '\x1b[?1h',
      state.cursorHidden && '\x1b[?25l',
    ]
      .filter(Boolean)
      .join('')
  }

  /** A soft reset leaves the screen and the mouse as they are, as the page's terminals do. */
  private reset(full: boolean): void {
    const { alt, mouse, sgrMouse } = this.state
    Object.assign(this.state, freshModes(), !full && { alt, mouse, sgrMouse })
  }

  private apply(mode: number, on: boolean): void {
    const { state } = this
    if (ALT_MODES.includes(mode)) state.alt = on
    else if (MOUSE_LEVELS.includes(mode)) {
      if (on) state.mouse = mode
      else if (state.mouse === mode) state.mouse = 0
    } else if (mode === 1006) state.sgrMouse = on
    else if (mode === 2004) state.bracket = on
    else if (mode === 1004) state.focus = on
    else if (mode === 1) state.appCursor = on
    else if (mode === 25) state.cursorHidden = !on
  }
}
