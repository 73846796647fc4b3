import { mkdir, readFile, rm, stat } from 'node:fs/promises'
import { dirname } from 'node:path'
import { downloadChecked, networkReason } from '#main/base/http'
import { configuration } from '#main/base/platform'
import { type Result, sharedRun } from '#shared/base'
import { PRIVATE_FOLDER } from '#shared/platform'
import type { OldVoiceModel } from '#shared/voice'

/** A smaller archive is a download that broke off. */
const SMALLEST = 20 * 1024 * 1024

/** The archive of the speech model of early versions. Nothing recognises with it any more. */
export function createOldModel(path: string) {
  let tellProgress = (_progress: { received: number; total: number }) => {}

  async function status(): Promise<OldVoiceModel> {
    const { size } = await stat(path).catch(() => ({ size: 0 }))
    return size < SMALLEST ? { installed: false, bytes: 0 } : { installed: true, bytes: size }
  }

  const download = sharedRun(async (): Promise<Result<unknown>> => {
    const { url, sha256 } = configuration.oldVoiceModel
    if (!url || !sha256)
      return { ok: false, error: 'Эта модель больше не нужна. Выберите Whisper в настройках голоса.' }
    try {
      await mkdir(dirname(path), { recursive: true, mode: PRIVATE_FOLDER })
      await downloadChecked(url, path, {
        digest: { algorithm: 'sha256', encoding: 'hex', value: sha256 },
        mismatch: 'Скачанная модель не совпала с контрольной суммой',
        onProgress: ({ transferred: received, total }) => tellProgress({ received, total }),
      })
      return { ok: true }
    } catch (error) {
      return { ok: false, error: networkReason(error) }
    }
  })

  return {
    status,
    read: async () => ((await status()).installed ? readFile(path) : null),
    remove: () => rm(path, { force: true }),
    download(onProgress: typeof tellProgress) {
      tellProgress = onProgress
      return download()
    },
  }
}
