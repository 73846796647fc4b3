import { mkdir, rm, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { downloadChecked, networkReason } from '#main/base/http'
import { fileDigest, moveNew, PRIVATE_FOLDER, platform, unzipProgram } from '#shared/platform'
import { WHISPER_MODELS, type WhisperModel, type WhisperProgress, type WhisperStatus } from '#shared/voice'
import { type Download, MODEL_DOWNLOADS, type WhisperRelease } from './releases.ts'
import type { WhisperFiles } from './runner.ts'

const NOT_HERE = 'Автоустановка Whisper пока доступна только на Windows x64.'
const DAMAGED = 'Файл Whisper повреждён. Скачайте его заново в настройках голоса.'

export function whisperModel(name: string): WhisperModel {
  const model = WHISPER_MODELS.find((known) => known === name)
  if (!model) throw new Error('Неизвестная модель Whisper')
  return model
}

const sizeOf = (path: string): Promise<number> =>
  stat(path).then(
    (found) => (found.isFile() ? found.size : 0),
    () => 0,
  )

async function unpack(archive: string, { executable }: WhisperRelease, target: string) {
  const fresh = `${target}.new`
  await rm(fresh, { recursive: true, force: true })
  if (!(await unzipProgram(archive, executable, fresh))) throw new Error(DAMAGED)
  await rm(target, { recursive: true, force: true })
  await moveNew(fresh, target)
}

/** The local recogniser's program and models. Without a release they are the user's own. */
export class WhisperAssets {
  private installing: AbortController | undefined
  private unpacked: Promise<void> | undefined
  /** The sizes and times at which files had their digest: nobody wants to wait for half a gigabyte at each word. */
  private readonly checked = new Map<string, string>()

  constructor(
    readonly root: string,
    private readonly release: WhisperRelease | undefined,
  ) {}

  async status(): Promise<WhisperStatus> {
    const models = WHISPER_MODELS.map(async (id) => {
      const { url, bytes } = MODEL_DOWNLOADS[id]
      const size = await sizeOf(this.modelFile(id))
      return { id, url, bytes, ready: this.release ? size === this.release.models[id].bytes : size > 0 }
    })
    return {
      supported: this.release !== undefined,
      downloading: this.installing !== undefined,
      runtimeReady: this.release ? (await sizeOf(this.archive)) > 0 : this.ownProgram() !== null,
      models: await Promise.all(models),
      folder: this.root,
      ...(!this.release && { error: NOT_HERE }),
    }
  }

  async verify(model: WhisperModel): Promise<WhisperFiles> {
    const { release } = this
    const executable = release ? await this.installedProgram(release) : this.ownProgram()
    if (!executable)
      throw new Error(
        'Нет программы распознавания whisper-cli. Установите whisper.cpp или выберите облачное распознавание в настройках голоса.',
      )
    const file = this.modelFile(model)
    if (!(await sizeOf(file))) {
      const way = release ? 'Скачайте её в настройках голоса.' : `Положите файл ${basename(file)} в папку ${this.root}`
      throw new Error(`Нет модели Whisper «${model}». ${way}`)
    }
    if (release) await this.check(file, release.models[model])
    return { executable, model: file }
  }

  async install(model: WhisperModel, onProgress: (progress: WhisperProgress) => void): Promise<void> {
    const { release } = this
    if (!release) throw new Error(NOT_HERE)
    if (this.installing) throw new Error('Whisper уже скачивается')
    const installing = new AbortController()
    const { signal } = installing
    this.installing = installing
    const fetchFile = async (phase: 'runtime' | 'model', { url, sha256, bytes }: Download, path: string) => {
      if ((await sizeOf(path)) === bytes) return
      await downloadChecked(url, path, {
        digest: { algorithm: 'sha256', encoding: 'hex', value: sha256 },
        mismatch: 'файл не совпал с контрольной суммой. Попробуйте ещё раз.',
        onProgress: ({ transferred }) => onProgress({ phase, received: transferred, total: bytes }),
        signal,
      }).catch((error) => {
        throw new Error(`Whisper не скачан: ${networkReason(error)}`)
      })
    }
    try {
      await mkdir(this.root, { recursive: true, mode: PRIVATE_FOLDER })
      await fetchFile('runtime', release.program, this.archive)
      await fetchFile('model', release.models[model], this.modelFile(model))
      onProgress({ phase: 'verify', received: 0, total: 0 })
      await this.verify(model)
    } catch (error) {
      throw signal.aborted ? new Error('Загрузка остановлена') : error
    } finally {
      this.installing = undefined
    }
  }

  cancel(): void {
    this.installing?.abort()
  }

  private get archive(): string {
    return join(this.root, 'whisper.zip')
  }

  private modelFile(model: WhisperModel): string {
    return join(this.root, `ggml-${model}.bin`)
  }

  private ownProgram(): string | null {
    return platform.findExecutable('whisper-cli', process.env)
  }

  /** Taken out of the checked archive once in each run, so what starts is what the archive holds. */
  private async installedProgram(release: WhisperRelease): Promise<string | undefined> {
    if (!(await sizeOf(this.archive))) return
    const folder = join(this.root, 'program')
    this.unpacked ??= this.check(this.archive, release.program).then(() => unpack(this.archive, release, folder))
    try {
      await this.unpacked
    } catch (error) {
      this.unpacked = undefined
      throw error
    }
    return join(folder, release.executable)
  }

  /** A damaged file is removed, so that it can be downloaded again. */
  private async check(path: string, { sha256 }: Download): Promise<void> {
    const { size, mtimeMs } = await stat(path)
    const state = `${size} ${mtimeMs}`
    if (this.checked.get(path) === state) return
    if ((await fileDigest(path)) !== sha256) {
      await rm(path, { force: true })
      throw new Error(DAMAGED)
    }
    this.checked.set(path, state)
  }
}
