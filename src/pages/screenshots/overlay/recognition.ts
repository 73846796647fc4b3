import { withDeadline } from '#shared/base'
import type { Box } from '#shared/screenshots'
import { maskSecrets, withoutAuto } from '../marks/auto-masks.ts'
import { getShot, setShot, toDesktop } from './store.ts'
import { setLayers } from './to-main.ts'

const OCR_WAIT_MS = 9000

/** The selection that was read last; undefined before, and after the session's end. */
let read: Box | undefined
/** A newer reading stops the one before it, whose answer then says nothing. */
let latest: symbol | undefined
/** The reading that is under way. */
let pending: Promise<void> | undefined
/** What was read last has an answer, and its secrets are masked. */
let checked = false
/** The user knows that nothing can be read here. */
let ocrDownAccepted = false

/** What is still under way belongs to an old session. */
export function forgetRecognition(): void {
  read = undefined
  latest = undefined
  pending = undefined
  checked = false
}

/** The user has seen the masks, or there are none; what the toolbar said of them is done with. */
export const acknowledge = (): void => setShot({ secrets: undefined, secretsAck: true, status: undefined })

export function clearAutoMasks(): void {
  setLayers(withoutAuto(getShot().layers))
  acknowledge()
}

async function recognize(sel: Box, run: symbol): Promise<void> {
  const { arm } = getShot()
  if (!arm) return
  const { sessionId, displayId } = arm
  // A request that fails counts as one without an answer.
  const answer = await yelto.shotOcr({ sessionId, displayId, sel: toDesktop(sel) }).catch(() => null)
  if (latest !== run) return
  if (!answer?.ok) {
    setShot({ ocr: undefined, ocrError: answer?.error || 'движок распознавания не ответил' })
    return
  }
  ocrDownAccepted = false
  checked = true
  setShot({ ocrError: '' })
  if (answer.blocks.length === 0 || !(answer.width > 0)) {
    setShot({ ocr: undefined })
    clearAutoMasks()
    return
  }
  const { ocr, layers, secrets } = maskSecrets(answer, sel, getShot().layers)
  setShot({ ocr })
  if (!secrets) {
    clearAutoMasks()
    return
  }
  setLayers(layers)
  setShot({ secrets, secretsAck: false })
}

/** Whether what is selected was searched for secrets. */
export const isChecked = (): boolean => checked && read === getShot().sel

/** Reads the selection as it is now. */
export function runOcr(): void {
  const { sel, mirrored } = getShot()
  // A mere click, as in a double click that copies: what the user has said of the masks still holds. On another display
  // it would stop the reading there.
  if (!sel || mirrored || isChecked()) return
  read = sel
  checked = false
  latest = Symbol()
  // What was read of another part of the screen does not belong to this one.
  setShot({ status: undefined, ocr: undefined })
  const run = recognize(sel, latest).finally(() => {
    if (pending === run) pending = undefined
  })
  pending = run
}

/** A key or a click may begin another reading while one is awaited, and that one's answer then says nothing. */
async function allRead(): Promise<true> {
  while (pending) await pending
  return true
}

/**
 * True when the selection may leave. `needAck`: the user must have seen what was masked, or that nothing could be. Whoever
 * no longer waits for the answer (`isWanted`) is told nothing, and has seen nothing.
 */
export async function secretsChecked(needAck: boolean, isWanted: () => boolean): Promise<boolean> {
  const refuse = (status: string) => {
    setShot({ status })
    return false
  }
  // Enter comes also while the selection is still being dragged.
  if (getShot().sel !== read) runOcr()
  const { sel, arm } = getShot()
  if (pending) {
    setShot({ status: 'проверяю на секреты…' })
    const run = pending
    const settled = await withDeadline(allRead(), OCR_WAIT_MS, () => false)
    // The session has ended, or another display has taken the selection over.
    if (getShot().sel !== sel || getShot().arm !== arm || !isWanted()) return false
    if (!settled) {
      // The next attempt does not wait for it again.
      if (pending === run) pending = undefined
      return refuse('OCR не ответил — проверьте снимок и нажмите ещё раз')
    }
    setShot({ status: undefined })
  }
  const { secretsAck, ocrError } = getShot()
  if (needAck && !secretsAck) return refuse('сначала проверьте замазанные секреты')
  if (needAck && ocrError && !ocrDownAccepted) {
    ocrDownAccepted = true
    return refuse('OCR недоступен, секреты не проверены — проверьте снимок и нажмите ещё раз')
  }
  return true
}
