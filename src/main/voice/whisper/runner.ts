import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { promisify } from 'node:util'
import { PRIVATE_FILE, PRIVATE_FOLDER } from '#shared/platform'
import { BYTES_PER_SECOND, type OpenRecogniser, type SpeechOptions } from '../recogniser.ts'
import { perUtterance, type Transcribe } from '../utterances.ts'
import { speechIn } from './speech-in.ts'

/** Loading the largest model from a slow disk, and then speech at a tenth of its speed. */
const LOADING_MS = 60_000
const SLOWEST = 10
const NO_MODEL = 3

const run = promisify(execFile)

export interface WhisperFiles {
  executable: string
  model: string
}

/** Runs the program once for each recording, which never stays on the disk. `folder` is for what it works on. */
const whisperRunner =
  ({ executable, model }: WhisperFiles, folder: string, { language, hints }: SpeechOptions): Transcribe =>
  async (wav, signal) => {
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER })
    const work = await mkdtemp(join(folder, 'speech-'))
    const [sound, result] = [join(work, 'speech.wav'), join(work, 'speech')]
    // On Windows the program can't open a path that holds a Russian user's name; from `folder` on all names are plain.
    const named = (path: string) => relative(folder, path)
    try {
      await writeFile(sound, wav, { mode: PRIVATE_FILE })
      const prompt = hints.length > 0 ? ['--prompt', hints.join(', ')] : []
      const output = ['-nt', '-np', '-otxt', '-of', named(result)]
      await run(executable, ['-m', named(model), '-f', named(sound), '-l', language, ...output, ...prompt], {
        cwd: folder,
        signal,
        timeout: LOADING_MS + Math.ceil(wav.length / BYTES_PER_SECOND) * SLOWEST * 1000,
        windowsHide: true,
      })
      // Whisper also ends with 0 when it could not read the recording: only the text proves that it did.
      return speechIn(await readFile(`${result}.txt`, 'utf8'))
    } catch (error) {
      if (signal.aborted) throw error
      console.error('[voice] whisper:', error)
      if ((error as { code?: unknown }).code === NO_MODEL)
        throw new Error(`Whisper не открыл модель. Скачайте её заново: ${model}`)
      throw new Error('Whisper не распознал запись. Попробуйте модель поменьше или облачное распознавание.')
    } finally {
      await rm(work, { recursive: true, force: true, maxRetries: 3 })
    }
  }

export const localWhisperProvider =
  (files: WhisperFiles, folder: string): OpenRecogniser =>
  async (options, events) =>
    perUtterance('whisper', whisperRunner(files, folder, options), events)
