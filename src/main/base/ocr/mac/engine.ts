import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { untilYes } from '#main/base/timing'
import { messageOf } from '#shared/base'
import type { OcrResult } from '#shared/screenshots'
import { failed, msSince, run } from '../result.ts'
import { parseMacOcrOutput } from './output.ts'
import { MAC_OCR_SCRIPT } from './script.ts'

/** The first start of the framework loads its models. */
const PROBE_HARD_MS = 15_000
const PROBE_SIDE = 64

const runScript = (path: string, timeoutMs?: number) =>
  run('/usr/bin/osascript', ['-l', 'JavaScript', '-e', MAC_OCR_SCRIPT, path], { timeoutMs })

/** Recognition cannot be stopped: the framework works in a process of its own. */
export async function recognize(path: string): Promise<OcrResult> {
  const started = performance.now()
  try {
    return { ...parseMacOcrOutput(await runScript(path)), ms: msSince(started) }
  } catch (error) {
    return failed(messageOf(error) || 'osascript не отработал', msSince(started))
  }
}

async function probe(): Promise<boolean> {
  let folder: string | undefined
  try {
    folder = await mkdtemp(join(tmpdir(), 'yelto-ocr-'))
    const picture = join(folder, 'probe.png')
    const { default: sharp } = await import('sharp')
    const white = { width: PROBE_SIDE, height: PROBE_SIDE, channels: 4, background: '#ffffff' } as const
    await sharp({ create: white }).png().toFile(picture)
    const { ok, error } = parseMacOcrOutput(await runScript(picture, PROBE_HARD_MS))
    if (!ok) throw new Error(error)
    return true
  } catch (error) {
    console.error('[ocr-mac] движок недоступен:', messageOf(error))
    return false
  } finally {
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

export const available = untilYes(probe)
