import { ImageAddon } from '@xterm/addon-image'
import type { Terminal } from '@xterm/xterm'
import type { ImageHit, TerminalImages } from '../support/types.ts'
import { cellAt, imageIdAt, setCursorRow } from '../support/widget-inside.ts'
import { fitImagesIntoBox } from './fit-box.ts'
import { keepImageLayerTransparent } from './layer.ts'
import { mayHoldPictures, rewriteImagePlaceholders, unfinishedPicture } from './placeholders.ts'

/** The name under which Claude Code knows a terminal that shows pictures. */
const XTVERSION_REPLY = '\x1bP>|iTerm2 3.6.0 (YeltoCode)\x1b\\'

const OPTIONS = {
  enableSizeReports: false,
  sixelSupport: false,
  iipSupport: true,
  // Claude Code sends pictures of up to 2 MiB.
  iipSizeLimit: 8_000_000,
  showPlaceholder: false,
  storageLimit: 64,
}

function loadAddon(term: Terminal, originals: Map<number, Blob>): ImageAddon | undefined {
  try {
    keepImageLayerTransparent()
    const addon = new ImageAddon(OPTIONS)
    term.loadAddon(addon)
    fitImagesIntoBox(addon, originals)
    return addon
  } catch (error) {
    console.warn('[terminal] картинки в выводе недоступны:', error)
  }
}

/** Rewrites what is written, also where a sequence comes in pieces; the returned function ends that. */
function rewriteWrites(term: Terminal): () => void {
  const write = term.write
  let carry = false
  let unfinished = ''
  term.write = (data, done) => {
    let shown = data
    if (typeof data === 'string' && data !== '') {
      const text = unfinished + data
      unfinished = unfinishedPicture(text)
      shown = text.slice(0, text.length - unfinished.length)
      if (carry || mayHoldPictures(shown)) {
        const rewritten = rewriteImagePlaceholders(shown, carry)
        shown = rewritten.text
        carry = rewritten.carry
      }
    }
    write.call(term, shown, done)
  }
  return () => {
    term.write = write
  }
}

/** A box that reaches below the screen is blanked only in part: going up as far as down would end too high. */
function keepRowWhileBlanking(term: Terminal) {
  let noted: number | undefined
  return term.parser.registerCsiHandler({ prefix: '?', final: 'z' }, ([code]) => {
    if (code !== 1337) return false
    const { cursorY } = term.buffer.active
    if (noted === undefined) noted = cursorY
    else {
      if (noted !== cursorY) setCursorRow(term, noted)
      noted = undefined
    }
    return true
  })
}

/** Shows the pictures that programs send into their output. */
export function installTerminalImages(term: Terminal, answersAsIterm: () => boolean): TerminalImages {
  const originals = new Map<number, Blob>()
  const addon = loadAddon(term, originals)
  const restoreWrite = rewriteWrites(term)
  const hooks = [
    keepRowWhileBlanking(term),
    term.parser.registerCsiHandler({ prefix: '>', final: 'q' }, (params) => {
      if (!answersAsIterm() || params.length > 1 || (params[0] ?? 0) !== 0) return false
      term.input(XTVERSION_REPLY, false)
      return true
    }),
  ]

  return {
    imageAt(clientX, clientY): ImageHit | undefined {
      try {
        const cell = cellAt(term, { clientX, clientY })
        if (!addon || !cell || cell.col < 0 || cell.row < 0 || cell.col >= term.cols || cell.row >= term.rows) return
        const line = term.buffer.active.viewportY + cell.row
        const canvas = addon.getImageAtBufferCell(cell.col, line)
        if (!canvas) return
        const blob = originals.get(imageIdAt(term, line, cell.col) ?? 0)
        return blob ? { blob } : { canvas }
      } catch {
        // The pointer is on no picture that could be shown.
      }
    },
    dispose() {
      addon?.dispose()
      restoreWrite()
      for (const hook of hooks) hook.dispose()
      originals.clear()
    },
  }
}

export async function terminalImageUrl(hit: ImageHit): Promise<string> {
  if ('canvas' in hit) return hit.canvas.toDataURL('image/png')
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error)
    reader.readAsDataURL(hit.blob)
  })
}
