import { resolve } from 'node:path'
import type { OcrResult } from '#shared/screenshots'
import { failed } from './result.ts'

/** The system's own recogniser; on Linux, whose systems have none, the program "tesseract" where it is installed. */
const engine = () => {
  if (process.platform === 'darwin') return import('./mac/engine.ts')
  if (process.platform === 'win32') return import('./windows/engine.ts')
  if (process.platform === 'linux') return import('./tesseract/engine.ts')
}

/** Reads the text in a picture file. Never rejects. */
export async function recognize(pngPath: string, signal?: AbortSignal): Promise<OcrResult> {
  const loaded = await engine()
  if (!loaded) return failed('на этой платформе распознавания текста нет')
  return loaded.recognize(resolve(pngPath), signal)
}

export const ocrAvailable = async (): Promise<boolean> => (await engine())?.available() ?? false
