import { messageOf } from '#shared/unknown'
import { downloadRelease, isNewer, type Progress, type Release, readRelease } from './update-feed.ts'
import { checkInstallerSignature } from './update-signature.ts'

export const RECHECK_MS = 21_600_000

export interface UpdateInfo {
  version: string
  releaseName?: string
  releaseNotes?: string
  releaseDate?: string
}

export type UpdaterEvent =
  | { type: 'checking' }
  | { type: 'available' | 'not-available' | 'downloaded'; info: UpdateInfo }
  | ({ type: 'progress' } & Progress)
  | { type: 'error'; message: string }

/** Notes are one text, or a list of texts and of records with a `note`. */
function notesText(notes: unknown): string | undefined {
  if (typeof notes === 'string') return notes
  if (!Array.isArray(notes)) return
  return notes
    .map((entry) => (typeof entry === 'string' ? entry : entry?.note))
    .filter((note) => typeof note === 'string' && note)
    .join('\n\n')
}

export function toUpdateInfo(release: Pick<Release, 'version' | 'releaseName' | 'releaseNotes' | 'releaseDate'>) {
  const info: UpdateInfo = { version: release.version, releaseDate: release.releaseDate }
  if (release.releaseName) info.releaseName = release.releaseName
  const notes = notesText(release.releaseNotes)
  if (notes !== undefined) info.releaseNotes = notes
  return info
}

export interface UpdaterDeps {
  /** From `YELTO_UPDATE_FEED_URL`; blank counts as absent. */
  feedUrl?: string
  /** The maker's feed, used by an installed copy. */
  defaultFeed: string
  installed: boolean
  channel?: string
  publisherKey: string
  version: string
  /** Where installers are kept until they are used. */
  folder: string
  send(event: UpdaterEvent): void
  notify(title: string, body: string): void
  /** Whether no other profile of the application is open. */
  isSoleInstance(): boolean
  /** Starts the installer, which waits for this process to end. */
  install(installer: string): void
}

export interface Updater {
  /** The application ends: the moment to install what was downloaded. */
  atQuit(): void
  stop(): void
}

/** Nothing when this copy does not update itself. */
export function initUpdater(deps: UpdaterDeps): Updater | undefined {
  const { installed, channel = 'latest', publisherKey, version } = deps
  const feed = deps.feedUrl?.trim() || (installed ? deps.defaultFeed : '')
  if (!feed) {
    console.log('[updater] копия не из установщика — автообновление отключено (no-op)')
    return
  }
  let ready: string | undefined
  let timer: NodeJS.Timeout | undefined
  const stop = () => clearInterval(timer)

  const check = async () => {
    deps.send({ type: 'checking' })
    const release = await readRelease(feed, channel)
    const info = toUpdateInfo(release)
    if (!isNewer(release.version, version)) {
      deps.send({ type: 'not-available', info })
      return
    }
    deps.send({ type: 'available', info })
    const installer = await downloadRelease(feed, release, deps.folder, (progress) =>
      deps.send({ type: 'progress', ...progress }),
    )
    const refusal = await checkInstallerSignature(installer, feed, publisherKey)
    if (refusal) throw new Error(refusal)
    ready = installer
    stop()
    deps.send({ type: 'downloaded', info })
    deps.notify(`YeltoCode ${info.version} скачан`, 'Обновление установится, когда вы закроете приложение.')
  }

  let checking = false
  const checkSafely = async () => {
    // A slow download may outlast the period.
    if (checking) return
    checking = true
    try {
      await check()
    } catch (error) {
      console.error('[updater] проверка обновлений не удалась:', error)
      deps.send({ type: 'error', message: messageOf(error) })
    } finally {
      checking = false
    }
  }

  console.log('[updater] автообновление включено, feed:', feed)
  timer = setInterval(checkSafely, RECHECK_MS)
  timer.unref()
  void checkSafely()

  return {
    stop,
    atQuit() {
      stop()
      if (!ready) return
      if (deps.isSoleInstance()) deps.install(ready)
      else console.log('[updater] открыты другие профили — установка отложена до выхода последнего')
    },
  }
}
