import { copyFile, mkdir, mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { downloadChecked, networkReason } from '#main/base/http'
import { moveNew, PRIVATE_FOLDER, platform, unzipProgram } from '#shared/platform'
import { PHONE_TOOLS, type PhoneToolId, type PhoneToolTable } from './releases.ts'

const DOWNLOAD_MS = 180_000
const VERSION_FILE = 'version.txt'

const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (found) => found.isFile(),
    () => false,
  )

/** The programs that drive phones: the user's own, or ours, which are downloaded at their first use. */
export class PhoneTools {
  private readonly searches = new Map<PhoneToolId, Promise<string>>()
  /** What was found once stays in use: another adb would restart the server, and end every phone's connection. */
  private readonly inUse = new Map<PhoneToolId, string>()

  constructor(
    private readonly root: string,
    private readonly tools: PhoneToolTable = PHONE_TOOLS,
  ) {}

  /** Without a download. */
  async find(id: PhoneToolId): Promise<string | null> {
    const known = this.inUse.get(id)
    if (known && (await isFile(known))) return known
    const { onPath, isExact, version } = this.tools[id]
    const installed = onPath && platform.findExecutable(onPath, process.env)
    const path = installed || this.ownPath(id)
    if (!installed && !(await isFile(path))) return null
    if (isExact && (await this.downloadedVersion(id)) !== version) return null
    this.inUse.set(id, path)
    return path
  }

  /** A caller who comes while a download runs gets its outcome; only the first one hears of its whole percents. */
  ensure(id: PhoneToolId, onPercent: (percent: number) => void = () => {}): Promise<string> {
    const running = this.searches.get(id) ?? this.findOrInstall(id, onPercent).finally(() => this.searches.delete(id))
    this.searches.set(id, running)
    return running
  }

  private async findOrInstall(id: PhoneToolId, onPercent: (percent: number) => void): Promise<string> {
    return (await this.find(id)) ?? (await this.install(id, onPercent))
  }

  private folder(id: PhoneToolId): string {
    return join(this.root, this.tools[id].folder)
  }

  private ownPath(id: PhoneToolId): string {
    return join(this.folder(id), this.tools[id].executable)
  }

  private async downloadedVersion(id: PhoneToolId): Promise<string> {
    return (await readFile(join(this.folder(id), VERSION_FILE), 'utf8').catch(() => '')).trim()
  }

  private async install(id: PhoneToolId, onPercent: (percent: number) => void): Promise<string> {
    const { version, executable, releases, otherwise } = this.tools[id]
    const release = releases[platform.id] ?? releases.any
    if (!release) throw new Error([`${id}: для этой системы сборки нет`, otherwise].filter(Boolean).join('. '))

    const work = await mkdtemp(join(tmpdir(), `yelto-${id}-`))
    const fresh = `${this.folder(id)}.new`
    try {
      const download = join(work, 'download')
      await this.download(id, release, download, onPercent)
      await rm(fresh, { recursive: true, force: true })
      await mkdir(fresh, { recursive: true, mode: PRIVATE_FOLDER })
      if (release.kind === 'file') await copyFile(download, join(fresh, executable))
      else if (!(await unzipProgram(download, executable, fresh))) throw new Error(`в архиве ${id} нет ${executable}`)
      await writeFile(join(fresh, VERSION_FILE), `${version}\n`)
      await rm(this.folder(id), { recursive: true, force: true })
      await moveNew(fresh, this.folder(id))
    } finally {
      await rm(work, { recursive: true, force: true })
    }
    return this.ownPath(id)
  }

  private async download(
    id: PhoneToolId,
    { url, sha256 }: { url: string; sha256: string },
    path: string,
    onPercent: (percent: number) => void,
  ) {
    const mismatch = `контрольная сумма ${id} не совпала — файл повреждён или подменён`
    let told = -1
    try {
      await downloadChecked(url, path, {
        digest: { algorithm: 'sha256', encoding: 'hex', value: sha256 },
        mismatch,
        onProgress({ percent, total }) {
          const whole = Math.floor(percent)
          if (total && whole !== told) onPercent(whole)
          told = whole
        },
        signal: AbortSignal.timeout(DOWNLOAD_MS),
      })
    } catch (cause) {
      const reason = networkReason(cause)
      if (reason === mismatch) throw cause
      throw new Error(`не удалось скачать ${id} (${reason}) — проверьте интернет`, { cause })
    }
  }
}
