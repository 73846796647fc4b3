// The screen for the agent's eyes: as text, as a picture, and through the human's.

import type { ToolAnswer } from '#main/base/rpc'
import { text as asStr, clamp } from '#shared/base'
import { pngSize } from '../picture-size.ts'
import { findByText } from '../screen/find.ts'
import { formatScreen } from '../screen/text.ts'
import { type Args, asNum } from './arguments.ts'
import { changesOf, clipLines, type PhoneCall } from './phone-call.ts'

/** Answers a JPEG no wider than `width`. */
export type ToJpeg = (png: Buffer, width: number, quality: number) => Promise<Uint8Array>

const LOW = { width: 360, quality: 55 }
const HIGH = { width: 720, quality: 70 }
const ANSWER_S = { least: 10, usual: 300, most: 900 }

export async function showText(call: PhoneCall, args: Args): Promise<string> {
  const snapshot = await call.snapshot({ ocr: args.ocr === true, exact: args.exact === true })
  const { screen, nodes } = snapshot
  const coords = args.coords === true
  const query = asStr(args.find)
  if (query) {
    const found = findByText(nodes, query)
    if (found.length === 0) return `«${query}» на экране нет`
    call.tellNames()
    return formatScreen(screen, found, { coords })
  }
  call.tellNames()
  return clipLines(args.diff === true ? changesOf(snapshot, coords) : formatScreen(screen, nodes, { coords }))
}

export async function showPicture({ driver }: PhoneCall, args: Args, toJpeg: ToJpeg): Promise<ToolAnswer> {
  const { width, quality } = args.quality === 'high' ? HIGH : LOW
  const { png } = await driver.screenshot()
  const jpeg = await toJpeg(png, width, quality)
  const { w, h } = driver.size()
  const shown = Math.min(width, pngSize(png).w)
  const factor = w > 0 ? Number((w / shown).toFixed(3)) : 1
  return {
    content: [
      { type: 'image', data: Buffer.from(jpeg).toString('base64'), mimeType: 'image/jpeg' },
      { type: 'text', text: `экран ${w}×${h}; x,y на картинке × ${factor} = координаты для phone_tap` },
    ],
  }
}

export async function askHuman(call: PhoneCall, args: Args): Promise<string> {
  const reason = asStr(args.reason) || 'нужна помощь на телефоне'
  const seconds = clamp(asNum(args.timeout_s) ?? ANSWER_S.usual, ANSWER_S.least, ANSWER_S.most)
  const endCall = call.callHuman(reason)
  const isDone = await call.phones.askHuman(call.id, reason, seconds * 1000, call.signal).finally(endCall)
  if (isDone) {
    const done = 'человек нажал «Готово»'
    const screen = args.then === 'none' ? '' : await call.report('full').catch(() => '')
    return screen ? `${done}\n${screen}` : done
  }
  if (isDone === false) return 'человек нажал «Не могу» — обойдись без этого шага или спроси его в ответе'
  return 'человек не ответил — посмотри экран через phone_snapshot: сам шаг может быть уже сделан'
}
