import { existsSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { basename, dirname, join, parse } from 'node:path'
import { copyFileAtomic, renameWithRetry } from '#shared/platform'
import { downloadsFolder } from '../dialogs/folders.ts'
import type { DevTools } from '../protocol/devtools.ts'
import type { Download, ViewHandlers } from '../web-types.ts'

type Outcome = Awaited<Download['done']>

export interface DownloadingView {
  handlers: Pick<ViewHandlers, 'download'>
  isAsked(): boolean
}

async function move(from: string, to: string) {
  // The folder may have gone meanwhile. Where none can be made, the next step tells why.
  await mkdir(dirname(to), { recursive: true }).catch(() => {})
  try {
    await renameWithRetry(from, to)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error
    // On a full disk the file that it was to replace stays.
    await copyFileAtomic(from, to)
  }
}

/** Nobody has agreed to lose what has come to the place since it was chosen: the download gets a number. */
function freePlace(path: string): string {
  const { dir, name, ext } = parse(path)
  let place = path
  for (let copy = 1; existsSync(place); copy++) place = join(dir, `${name} (${copy})${ext}`)
  return place
}

/** A site may give a file only once: one that can't be put into its place goes to the user's downloads. */
async function moveOrSpare(file: string, place: string): Promise<string> {
  try {
    await move(file, place)
    return place
  } catch (error) {
    console.error('[desktop] скачанный файл не записан на выбранное место:', error)
    const spare = freePlace(join(await downloadsFolder(), basename(place)))
    await move(file, spare)
    return spare
  }
}

/** Files arrive in `folder` under made-up names, and go where the view's owner says only when they are whole. */
export function watchDownloads(
  devtools: DevTools,
  folder: string,
  viewWith: (frameId: string) => DownloadingView | undefined,
) {
  /** The callback of each running download, which takes whether the file arrived. */
  const running = new Map<string, (arrived: boolean) => void>()
  const unsettled = new Set<Promise<Outcome>>()

  async function save(guid: string, asked: Promise<string | undefined>): Promise<Outcome> {
    const arrival = new Promise<boolean>((settle) => running.set(guid, settle))
    const file = join(folder, guid)
    let arrived = false
    try {
      const path = await asked
      const replaces = path !== undefined && existsSync(path)
      if (!path) await devtools.send('Browser.cancelDownload', { guid }).catch(() => {}) // it has ended already
      arrived = await arrival
      if (!path) return 'cancelled'
      if (!arrived) return 'interrupted'
      return { path: await moveOrSpare(file, replaces ? path : freePlace(path)) }
    } catch (error) {
      console.error('[desktop] скачанный файл не сохранён:', error)
      return arrived ? 'unsaved' : 'interrupted'
    } finally {
      running.delete(guid)
      await rm(file, { force: true }).catch(() => {}) // the folder is emptied at the next start
    }
  }

  devtools.on('Browser.downloadWillBegin', ({ guid, frameId, url, suggestedFilename: name }) => {
    const view = viewWith(frameId)
    const asked = view?.isAsked() ?? false
    const done: Promise<Outcome> = save(
      guid,
      Promise.resolve().then(() => view?.handlers.download({ url, name, asked, done })),
    )
    unsettled.add(done)
    void done.then(() => unsettled.delete(done))
  })
  devtools.on('Browser.downloadProgress', ({ guid, state }) => {
    if (state !== 'inProgress') running.get(guid)?.(state === 'completed')
  })

  return {
    started: devtools.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: folder,
      eventsEnabled: true,
    }),
    isBusy: () => unsettled.size > 0,
    /** The browser has ended. */
    interrupt() {
      for (const settle of running.values()) settle(false)
    },
  }
}
