import { messageOf } from '#shared/base'
import type { UpdateInfo, UpdaterEvent } from '#shared/window/shell'
import { downloadRelease, isNewer, type Release, readRelease } from './update-feed.ts'
import { checkInstallerSignature } from './update-signature.ts'

const RECHECK_MS = 21_600_000

/** Notes are one text, or a list of texts and of objects with a `note`. */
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

/** Two updaters of one process would download into the same file. */
let started = false

/** Nothing when this copy does not update itself. */
export function initUpdater(deps: UpdaterDeps): Updater | undefined {
  if (started) {
    console.log('[updater] initUpdater вызван повторно — пропускаю')
    return
  }
  const { installed, channel = 'latest', publisherKey, version } = deps
  const feed = deps.feedUrl?.trim() || (installed ? deps.defaultFeed : '')
  if (!feed) {
    console.log('[updater] копия не из установщика — автообновление отключено (no-op)')
    return
  }
  started = true
  let ready: string | undefined
  let timer: NodeJS.Timeout | undefined
  const stop = () => clearInterval(timer)

  // Neither failure is a reason to give up the update.
  const send = (event: UpdaterEvent) => {
    try {
      deps.send(event)
    } catch (error) {
      console.error('[updater] не удалось отправить событие в renderer:', error)
    }
  }
  const notify = (title: string, body: string) => {
    try {
      deps.notify(title, body)
    } catch (error) {
      console.error('[updater] не удалось показать уведомление:', error)
    }
  }

  const check = async () => {
    send({ type: 'checking' })
    const release = await readRelease(feed, channel)
    const info = toUpdateInfo(release)
    if (!isNewer(release.version, version)) {
      send({ type: 'not-available', info })
      return
    }
    send({ type: 'available', info })
    const installer = await downloadRelease(feed, release, deps.folder, (progress) =>
      send({ type: 'progress', ...progress }),
    )
    const refusal = await checkInstallerSignature(installer, feed, publisherKey)
    if (refusal) throw new Error(refusal)
    ready = installer
    stop()
    send({ type: 'downloaded', info })
    notify(`YeltoCode ${info.version} скачан`, 'Обновление установится, когда вы закроете приложение.')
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
      send({ type: 'error', message: messageOf(error) })
    } finally {
      checking = false
    }
  }

  console.log('[updater] автообновление включено, feed:', feed)
  timer = setInterval(checkSafely, RECHECK_MS)
  timer.unref()
  void checkSafely()

  return {
    stop() {
      stop()
      started = false
    },
    atQuit() {
      stop()
      if (!ready) return
      if (deps.isSoleInstance()) deps.install(ready)
      else console.log('[updater] открыты другие профили — установка отложена до выхода последнего')
    },
  }
}
