import { messageOf } from '#shared/base'
import type { Box, ShotAction, ShotFile } from '#shared/screenshots'
import { flattenShot } from '../marks/flatten.ts'
import { isPin, layersIn } from '../marks/layers.ts'
import { buildDoc } from '../marks/shot-doc.ts'
import { presetById } from '../prompt/presets.ts'
import { buildShotPrompt } from '../prompt/prompt.ts'
import { endDrag } from './drag.ts'
import { isChecked, secretsChecked } from './recognition.ts'
import { getShot, type ShotState, scaleOf, setShot, toDesktop } from './store.ts'
import { cancel } from './to-main.ts'

const UNCHECKED = 'секреты на снимке не проверены'

interface Taken extends Pick<ShotState, 'layers' | 'ocr'> {
  sel: Box
  arm: NonNullable<ShotState['arm']>
  checked: boolean
}

/** What an export works on. It ends the session, and with it all that the page knows of it. */
function take(): Taken | undefined {
  const { arm, sel, mirrored, layers, ocr } = getShot()
  if (!arm || !sel || mirrored) return
  return { arm, sel, layers: layersIn(sel, layers), ocr, checked: isChecked() }
}

const hasPins = ({ layers }: Taken) => layers.some(isPin)

async function exportShot(action: ShotAction, { arm, sel, layers }: Taken): Promise<ShotFile | undefined> {
  const region = { sessionId: arm.sessionId, displayId: arm.displayId, sel: toDesktop(sel) }
  let pngBase64: string | undefined
  if (layers.length > 0) {
    const crop = await yelto.shotCrop(region)
    if (!crop) throw new Error('нет картинки выделения')
    const { dataUrl, width, height } = crop
    const scale = { sx: width / sel.w, sy: height / sel.h }
    pngBase64 = await flattenShot({ cropDataUrl: dataUrl, cropWidth: width, cropHeight: height, layers, scale })
  }
  return (await yelto.shotCommit({ ...region, action, pngBase64 })) ?? undefined
}

function promptFor(taken: Taken, { path = '', width, height }: ShotFile, scale: ReturnType<typeof scaleOf>): string {
  const doc = buildDoc({ ...taken, displayId: taken.arm.displayId, path, width, height, scale })
  return buildShotPrompt(doc, presetById(hasPins(taken) ? 'fix-layout' : 'just-look')).text
}

/** Answers what has got to the clipboard: the notes also go without their picture, for they stand nowhere else. */
async function copyNotes(path: string, prompt: string): Promise<'снимок и пометки' | 'пометки' | undefined> {
  if (await yelto.shotCopyFile(path, prompt)) return 'снимок и пометки'
  return yelto.clipboardWrite(prompt).then(
    () => 'пометки',
    () => undefined,
  )
}

interface Outcome {
  text: string
  failed?: true
  /** The pane that the notice leads to. */
  paneId?: string
  /** Worth a notice although all went well. */
  tell?: true
}

/** In the toolbar while the overlay is there; a finished export has closed it, and the notice window says it. */
function report({ text, failed, paneId = '', tell }: Outcome, { arm, checked }: Taken): void {
  if (getShot().arm === arm) {
    setShot({ status: text })
    return
  }
  // Nothing was meant to come of it any more.
  if (failed && getShot().cancelled === arm.sessionId) return
  if (!failed && !tell && checked) return
  const ts = Date.now()
  yelto.notifyShow({
    id: `shot-${ts}`,
    paneId,
    title: 'YeltoShot',
    workspace: 'Снимок экрана',
    text: failed || checked ? text : `${text} · ${UNCHECKED}`,
    reason: failed ? 'error' : 'done',
    sticky: false,
    force: true,
    ts,
  })
}

/** The last action, unless the user has called it off. */
let running: symbol | undefined

/** Keeps back what is being checked or packed; false when there is nothing. */
export function callOff(): boolean {
  const { busy, packing } = getShot()
  if (packing) cancel()
  else if (busy) {
    running = undefined
    setShot({ busy: false, status: undefined })
  }
  return busy
}

/** One action at a time, after the check for secrets. `failure`: what to say when it throws. */
async function run(needAck: boolean, failure: string, action: (taken: Taken) => Promise<Outcome>): Promise<void> {
  const { arm, busy } = getShot()
  if (busy) return
  // What the pointer has marked by now is what the user means.
  endDrag()
  setShot({ busy: true, pickerOpen: false })
  const own = Symbol()
  running = own
  const isWanted = () => running === own
  try {
    const taken = (await secretsChecked(needAck, isWanted)) && isWanted() && take()
    if (!taken) return
    setShot({ packing: true })
    try {
      report(await action(taken), taken)
    } catch (error) {
      console.error('[shot]', error)
      report({ text: `${failure}: ${messageOf(error)}`, failed: true }, taken)
    }
  } finally {
    // Another session may have begun.
    if (getShot().arm === arm && isWanted()) setShot({ busy: false, packing: false })
  }
}

export const doCopy = (): Promise<void> =>
  run(true, 'не удалось скопировать', async (taken) => {
    const scale = scaleOf(getShot())
    const failed = { text: 'не удалось скопировать', failed: true } as const
    const done = { text: 'скопировано' }
    if (!hasPins(taken)) return (await exportShot('clipboard', taken)) ? done : failed
    // The prompt names the file, so that is written first; then both go to the clipboard at once.
    const file = await exportShot('file', taken)
    if (!file?.path) return failed
    const copied = await copyNotes(file.path, promptFor(taken, file, scale))
    if (copied === 'снимок и пометки') return done
    const text = [`${failed.text} — снимок сохранён: ${file.path}`, copied && `${copied} — в буфере обмена`]
    return { text: text.filter(Boolean).join('\n'), failed: true }
  })

export const doSave = (): Promise<void> =>
  run(false, 'не удалось сохранить', async (taken) => {
    const file = await exportShot('keep', taken)
    if (!file?.path) return { text: 'не удалось сохранить', failed: true }
    return { text: `сохранено: ${file.path}`, tell: true }
  })

export const doSend = (paneId: string): Promise<void> =>
  run(true, 'не удалось отправить', async (taken) => {
    const scale = scaleOf(getShot())
    const file = await exportShot('file', taken)
    if (!file?.path) return { text: 'не удалось сохранить снимок', failed: true }
    const prompt = promptFor(taken, file, scale)
    const sent = await yelto.shotSubmitToPane({ paneId, text: prompt })
    if (sent?.ok) return { text: 'отправлено агенту', paneId }
    const copied = hasPins(taken) && (await copyNotes(file.path, prompt))
    const text = [
      `не удалось отправить в панель — снимок сохранён: ${file.path}`,
      sent?.reason,
      copied && `${copied} — в буфере обмена`,
    ]
    return { text: text.filter(Boolean).join('\n'), failed: true, paneId }
  })

export async function openPicker(): Promise<void> {
  const { arm, targets } = getShot()
  setShot({ pickerOpen: true })
  const panes = targets ?? (await yelto.shotTargets().catch(() => undefined))?.panes ?? []
  if (getShot().arm !== arm) return
  setShot({ targets: panes })
  if (panes.length === 1 && getShot().pickerOpen) await doSend(panes[0]!.id)
}
