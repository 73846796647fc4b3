import { existsSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { DesktopWindow, Dialogs, Download } from '#desktop'
import { fileFailure } from '#shared/platform'

const SHOWN_LENGTH = 120
const SAVED_LENGTH = 180
const NUMBERED_TRIES = 999

/** The ending stays: without it no program would open the file. */
function shortened(name: string): string {
  if (name.length <= SHOWN_LENGTH) return name
  const [ending = ''] = /\.[^.\s]{1,10}$/.exec(name) ?? []
  return name.slice(0, SHOWN_LENGTH - ending.length).toWellFormed() + ending
}

export function uniqueFileName(wanted: string, taken: (name: string) => boolean): string {
  const cleaned = wanted
    .replace(/[\x00-\x1f]/g, '')
    .replace(/[\\/:*?"<>|]/g, '_')
    .replace(/^[.\s]+/, '')
  const name = cleaned.trim().slice(0, SAVED_LENGTH) || 'download'
  const numbered = (number: number) => name.replace(/(\.[^.]*)?$/, ` (${number})$1`)
  if (!taken(name)) return name
  for (let number = 1; number <= NUMBERED_TRIES; number++) if (!taken(numbered(number))) return numbered(number)
  return numbered(Date.now())
}

export interface DownloadDeps {
  allowed(): boolean
  folder(): Promise<string>
  dialogs: Pick<Dialogs, 'saveFile'>
}

/** The human hears of a download in short, the agent of the tab with all that it needs. */
export interface DownloadListener {
  notify(text: string): void
  note(text: string): void
}

export function createDownloads({ allowed, folder, dialogs }: DownloadDeps) {
  /** A file appears only when it is whole; until then its path is taken here. */
  const reserved = new Set<string>()
  const running = new Set<string>()
  let asking = false

  async function pathFor(name: string, asked: boolean, asker: DesktopWindow | undefined): Promise<string | undefined> {
    const downloads = await folder()
    await mkdir(downloads, { recursive: true })
    const free = uniqueFileName(
      name,
      (each) => reserved.has(join(downloads, each)) || existsSync(join(downloads, each)),
    )
    const offered = join(downloads, free)
    reserved.add(offered)
    // A page that starts many downloads gets one question, not one window for each.
    if (!asker || asking) return offered
    asking = true
    try {
      const place = { title: 'Сохранить файл', folder: downloads, name: free }
      const chosen = await dialogs.saveFile({ ...place, ...(!asked && { careful: true }) }, asker)
      if (chosen) reserved.add(chosen)
      if (chosen !== offered) reserved.delete(offered)
      return chosen
    } finally {
      asking = false
    }
  }

  /** `asker`: the window in which the human can be asked where to save. */
  async function onDownload(download: Download, asker: DesktopWindow | undefined, { notify, note }: DownloadListener) {
    const name = shortened(download.name || 'файл')
    if (!allowed()) {
      // The address without its query, which may be the key to the file.
      console.log('[browser] скачивание запрещено настройкой:', download.url.replace(/[?#].*/s, '').slice(0, 200))
      notify(`Скачивание «${name}» заблокировано — включите «Разрешить скачивание файлов» в Настройках → Браузер.`)
      note(
        `скачивание «${name}» заблокировано настройкой браузера (Настройки → Браузер → «Разрешить скачивание файлов»); файла не будет, пока человек её не включит`,
      )
      return undefined
    }
    const tell = (text: string) => {
      notify(`${text}.`)
      note(text)
    }
    const path = await pathFor(name, download.asked, asker).catch((error) => {
      console.error('[browser] не удалось выбрать путь скачивания:', error)
      tell(`Скачивание «${name}» не началось: ${fileFailure(error)}`)
      return undefined
    })
    if (path) running.add(path)
    void download.done.then((outcome) => {
      if (!path) return
      running.delete(path)
      reserved.delete(path)
      if (outcome === 'unsaved') return tell(`Файл «${name}» скачан, но в «${dirname(path)}» его не записать`)
      if (typeof outcome === 'string') return tell(`Скачивание «${name}» прервалось`)
      const [chosen, place] = [dirname(path), dirname(outcome.path)]
      const saved = `Скачано: «${basename(outcome.path)}»`
      // Where he looks for it, it is not.
      notify(place === chosen ? `${saved}.` : `${saved} в «${place}», потому что в «${chosen}» не записать.`)
      note(`файл скачан: ${outcome.path}`)
    })
    return path
  }

  return { onDownload, downloading: () => [...running].map((path) => basename(path)) }
}

export type OnDownload = ReturnType<typeof createDownloads>['onDownload']
