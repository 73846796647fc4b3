import { tellWhy } from '#pages/kit/ui'
import { withDeadline } from '#shared/base'
import { PASTE_END, PASTE_START } from '#shared/programs/terminals'
import type { PaneCore } from './core.ts'
import type { RegionSpan } from './input-box.ts'
import { PasteDedup, sanitizePaste, TerminalClipboardQueue } from './paste.ts'
import { ONLY_SHORT } from './sleep.ts'
import { wholeText } from './whole-text.ts'

export type PasteSource = 'ctrl-v' | 'shift-insert' | 'contextmenu' | 'menu'

/** The application menu's shortcut also brings a paste event for the key that has already pasted. */
const MENU_ECHO_MS = 1000
/** Keys wait for a copy before the next paste. */
const COPY_MS = 3000
/** Keys wait for a paste too. The main process gives up sooner; on a busy machine it first takes seconds to get ready. */
const PASTE_MS = 10_000
/** A program copies soon after the key or button that asked for it, though it may run on a distant server. */
const PROGRAM_COPY_MS = 3000

const inTime = <T>(work: T | Promise<T>, ms: number): Promise<T> =>
  withDeadline(work, ms, () => {
    throw new Error('буфер обмена не отвечает. Повторите.')
  })

/**
 * The text that a program gives out by OSC 52. One that asks what was copied gets no answer, and what is meant only for
 * the middle button ("p"), as each line that an editor deletes, is not copied.
 */
function copiedByProgram(data: string): string {
  const [, packed = ''] = /^(?!p+;)[a-z0-7]*;([a-z0-9+/]+=*)$/i.exec(data) ?? []
  try {
    return new TextDecoder().decode(Uint8Array.from(atob(packed), (byte) => byte.charCodeAt(0)))
  } catch {
    return '' // no text
  }
}

export interface Clipboard {
  pasteText(text: string): void
  /** For a text from the widget's field: the same one coming again is the user's next. */
  insertText(text: string): void
  doPaste(source: PasteSource): void
  /** False when nothing is selected. */
  doCopy(): boolean
  cut(erase: string): void
  /** A text that the pane itself is pasting, or has just pasted. */
  isOwnPaste(text: string): boolean
  /** How many of the pane's own pastes still wait for the clipboard. */
  pastesInFlight(): number
}

export function createClipboard(core: PaneCore): Clipboard {
  const { paneId, host, signal, state, widget, debug, inputBox } = core
  const { term } = widget
  const dedup = new PasteDedup()
  const queue = new TerminalClipboardQueue(() => debug({ ev: 'clipboard-error' }))
  let pastesInFlight = 0
  /** Counts the presses of keys and buttons: one gesture pastes once. */
  let gesture = 0
  let lastPaste = { gesture: -1, at: Number.NEGATIVE_INFINITY }
  let lastContextGesture = -1
  /** The last press, when it was one of the middle button. */
  let middlePress: PointerEvent | undefined
  /** When the user last did something in an agent, or in a program that has the whole screen or reads the mouse. */
  let inProgramAt = Number.NEGATIVE_INFINITY
  let lookedAt = Number.NEGATIVE_INFINITY

  const insertText = (text: string): void => {
    const clean = sanitizePaste(text)
    if (!clean) return
    core.input.order.add(() => {
      // A program that isn't there can't have asked for markers; without them each line end would submit.
      const held = core.sleep.takesInput && !core.sleep.letsThrough(clean)
      if (held) core.input.onTypedData(PASTE_START + clean + PASTE_END)
      else term.paste(clean)
    })
  }

  const pasteText = (text: string): void => {
    dedup.note(text, performance.now())
    insertText(text)
  }

  const clipboardText = async (): Promise<string> => {
    const text = (await yelto.clipboardRead()) ?? ''
    // A long text takes a while to come, and the question for a picture looks at it once more.
    const image = text.trim() ? null : await yelto.clipboardReadImage()
    return image ? `${/\s/.test(image) ? `"${image}"` : image} ` : text
  }

  const doPaste = (source: PasteSource, known?: string): void => {
    const now = performance.now()
    if (source !== 'menu') lastPaste = { gesture, at: now }
    else if (lastPaste.gesture === gesture && now - lastPaste.at < MENU_ECHO_MS) return
    debug({ ev: 'paste', src: source })
    pastesInFlight++
    // The middle button pastes the selection itself, which it must not replace.
    const erase = known === undefined ? inputBox.selectionEraseSeq() : ''
    // At once: a key that is typed before the text is here would replace the selection too, and erase what was pasted.
    term.clearSelection()
    const stamp = inputBox.selectionStamp()
    const fillPlace = core.input.order.reserve()
    queue.run(async () => {
      let text = ''
      try {
        const given = state.disposed ? '' : (known ?? clipboardText())
        text = await inTime(given, PASTE_MS)
      } catch (error) {
        if (!state.disposed) tellWhy('Вставить не удалось')(error)
        throw error
      } finally {
        fillPlace(() => {
          if (state.disposed || !text) return
          if (erase && inputBox.selectionStamp() === stamp) core.input.sendInput(erase)
          pasteText(text)
        })
        pastesInFlight--
      }
    })
  }

  const write = async (text: string): Promise<void> => {
    if (state.disposed) return
    try {
      await inTime(yelto.clipboardWrite(text), COPY_MS)
    } catch (error) {
      // The next paste would bring what was copied before.
      tellWhy('Скопировать не удалось')(error)
      throw error
    }
  }

  /** Copies a selected part of the input line as it was written, and answers whether it may be erased then. */
  const copyTyped = async ({ region }: RegionSpan, shown: string): Promise<boolean> => {
    // Programs put a blank behind a paste, which the mouse leaves out.
    const isAll = inputBox.spanText({ region, from: 0, to: region.total }).trim() === shown.trim()
    const whole = region.agent ? await wholeText(paneId, shown, isAll) : { text: shown, isInView: true }
    if (whole) await write(whole.text)
    else tellWhy('Скопировать не удалось')(ONLY_SHORT)
    return whole?.isInView === true
  }

  const doCopy = (): boolean => {
    const selected = term.getSelection()
    if (!selected) return false
    const text = inputBox.selectedText()
    const span = text ? inputBox.selectionSpan() : undefined
    queue.run(() => (span ? copyTyped(span, text) : write(selected)))
    return true
  }

  const noteInProgram = (): void => {
    const isInProgram = term.buffer.active.type === 'alternate' || term.modes.mouseTrackingMode !== 'none'
    const now = performance.now()
    // An agent that ends leaves its pane to a shell. Reading the screen at each key would be felt.
    const isInAgent = () => {
      if (now - lookedAt < 1000) return false
      lookedAt = now
      return inputBox.runsAgent() && inputBox.region()?.agent !== false
    }
    if (isInProgram || isInAgent()) inProgramAt = now
  }
  const count = (event: Event): void => {
    gesture++
    middlePress = event instanceof PointerEvent && event.button === 1 ? event : undefined
    noteInProgram()
    // Who selects a long text may let go of the button outside the pane.
    if (event.type === 'pointerdown')
      addEventListener('pointerup', noteInProgram, { capture: true, once: true, signal })
  }
  host.addEventListener('pointerdown', count, { capture: true, signal })
  host.addEventListener('keydown', count, { capture: true, signal })

  // Tmux and editors copy this way, also on a server. A file that is merely printed must not choose what is pasted next.
  term.parser.registerOscHandler(52, (data) => {
    const text = performance.now() - inProgramAt < PROGRAM_COPY_MS && copiedByProgram(data)
    if (text) queue.run(() => write(text))
    return true
  })

  host.addEventListener(
    'mousedown',
    (event) => {
      // Claude Code and Codex paste by themselves at this press, so the text would come twice.
      if (event.button === 2 && term.modes.mouseTrackingMode !== 'none' && inputBox.runsAgent()) event.stopPropagation()
    },
    { capture: true, signal },
  )
  host.addEventListener(
    'contextmenu',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
      if (lastContextGesture === gesture) return
      lastContextGesture = gesture
      term.focus()
      if (doCopy()) term.clearSelection()
      // A program that reads the mouse has the press already, and would take the text for keys.
      else if (event.shiftKey || term.modes.mouseTrackingMode === 'none' || inputBox.runsAgent()) {
        doPaste('contextmenu')
      }
    },
    { capture: true, signal },
  )
  host.addEventListener(
    'paste',
    (event) => {
      event.preventDefault()
      event.stopPropagation()
      if (!middlePress) doPaste('menu')
      // The middle button pastes what is selected anywhere on the screen, unless the program reads the mouse itself.
      else if (middlePress.shiftKey || term.modes.mouseTrackingMode === 'none') {
        doPaste('menu', event.clipboardData?.getData('text/plain'))
      }
    },
    { capture: true, signal },
  )

  return {
    pasteText,
    insertText,
    doPaste,
    doCopy,
    cut(erase) {
      const span = inputBox.selectionSpan()
      const text = span && inputBox.spanText(span)
      if (!text) return
      const stamp = inputBox.selectionStamp()
      queue.run(async () => {
        const mayErase = await copyTyped(span, text)
        if (!mayErase || state.disposed || inputBox.selectionStamp() !== stamp) return
        term.clearSelection()
        core.input.sendInput(erase)
        core.input.noteEdit()
      })
    },
    pastesInFlight: () => pastesInFlight,
    isOwnPaste: (text) => pastesInFlight > 0 || dedup.isDuplicate(text, performance.now()),
  }
}
