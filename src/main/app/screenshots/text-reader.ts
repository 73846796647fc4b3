import { rmSync } from 'node:fs'
import { unlink } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { ocrAvailable, recognize } from '#main/base/ocr'
import type { Box, ShotText } from '#shared/screenshots'
import { writeCropForOcr } from './commit.ts'
import type { Shot } from './frames.ts'

const DELETE_RETRIES = 3
const DELETE_RETRY_MS = 2000

/** Reads the text of a region; a new request stops the one before it. */
export function createTextReader() {
  let running: AbortController | undefined
  /** Files that show what stood on the screen, with every secret. */
  const crops = new Set<string>()

  /** A recogniser that was stopped may still hold the file. */
  async function deleteCrop(path: string) {
    for (let retry = 0; retry <= DELETE_RETRIES; retry++) {
      if (retry > 0) await sleep(DELETE_RETRY_MS, undefined, { ref: false })
      try {
        await unlink(path)
        crops.delete(path)
        return
      } catch (error) {
        if (retry === DELETE_RETRIES) console.error('[shot] не удалён кадр распознавания:', error)
      }
    }
  }

  async function readText(sel: Box, shot: Shot): Promise<ShotText | null> {
    // Before anything that takes time: a large region is ready later than a small one that was asked for after it.
    running?.abort()
    const run = new AbortController()
    running = run
    if (!(await ocrAvailable())) return { ok: false, blocks: [], width: 0, height: 0, error: 'нет движка OCR' }
    const crop = await writeCropForOcr(sel, shot)
    if (!crop) return null
    crops.add(crop.path)
    try {
      const { ok, lang, blocks, error } = await recognize(crop.path, run.signal)
      return { ok, lang, blocks, width: crop.width, height: crop.height, error }
    } finally {
      void deleteCrop(crop.path)
    }
  }

  return {
    readText,
    /** The application ends in the middle of its work. */
    deleteCrops() {
      for (const path of crops) rmSync(path, { force: true })
    },
  }
}
