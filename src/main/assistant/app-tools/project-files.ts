import type { InPage } from '#bridge'
import { gitStatus } from '#main/base/git'
import { assertPlainPath, resolveInsideAny } from '#main/base/path-guards'
import type { Settings } from '#main/base/platform'
import { projectOf } from '#main/project/copies'
import { fsRead, fsSearch } from '#main/project/files'
import type { Teammates } from '#main/team/teammates'
import { isInside } from '#shared/platform'

const TEXT_LENGTH = 65_536

export interface ProjectFilesDeps {
  settings: Settings
  agents: Pick<Teammates, 'registry'>
  inPage: InPage
}

interface Allowed {
  folders: string[]
  /** The window and the cards have told all of theirs. */
  isWhole: boolean
}

const refusal = ({ isWhole }: Allowed, reason: string) =>
  new Error(isWhole ? reason : 'список доступных папок сейчас прочитан не весь — повтори позже')

const spellingKey = (folder: string) => folder.replace(/[\\/]+$/, '').toLowerCase()

/** The files of projects and teammates, for reading only. */
export function createProjectFiles({ settings, agents: { registry }, inPage }: ProjectFilesDeps) {
  /** `withCopies`: also the copies of projects in which agents work. */
  async function workspaceFolders(withCopies: boolean): Promise<string[]> {
    const isCopy = (folder: string) => withCopies && projectOf(folder) !== folder
    return (await inPage('list', {})).workspaces.flatMap(({ root, panes }) => [
      root,
      ...panes.flatMap(({ cwd }) => (cwd && isCopy(cwd) ? cwd : [])),
    ])
  }
  async function teammateFolders(): Promise<string[]> {
    await registry.init()
    return registry.list().flatMap(({ home, places }) => [home, ...places])
  }

  async function allowedNow(withCopies = true): Promise<Allowed> {
    if (!settings.current().yeltAllowFiles) {
      throw new Error('чтение файлов YeltoAgent запрещено (настройки → YeltoAgent)')
    }
    // While the window or the cards cannot be read, the others' folders still serve.
    const lists = await Promise.allSettled([workspaceFolders(withCopies), teammateFolders()])
    const found = lists.flatMap((list) => (list.status === 'fulfilled' ? list.value : []))
    return {
      folders: [...new Set(found.map((folder) => folder.trim()))].filter(Boolean),
      isWhole: lists.every(({ status }) => status === 'fulfilled'),
    }
  }

  /** In the spelling of the list: another one may be another folder. */
  function allowedFolder(allowed: Allowed, wanted: string): string {
    const same = allowed.folders.find((folder) => folder === wanted)
    const found = same ?? allowed.folders.find((folder) => spellingKey(folder) === spellingKey(wanted))
    if (!found) throw refusal(allowed, `папка вне доступных: ${wanted}`)
    return found
  }

  return {
    async read(given: string): Promise<string> {
      const allowed = await allowedNow()
      const path = assertPlainPath(given)
      const around = allowed.folders.filter((folder) => isInside(folder, path))
      if (around.length === 0) throw refusal(allowed, `путь вне доступных папок: ${path}`)
      const file = await fsRead(await resolveInsideAny(around, path))
      if (!file.ok) throw new Error(file.error || 'файл не прочитался')
      if (file.binary) return `[бинарный файл, ${file.size} байт]`
      const { text = '', truncated } = file
      return truncated || text.length > TEXT_LENGTH ? `${text.slice(0, TEXT_LENGTH)}\n… (обрезано)` : text
    },

    /** Searches one folder, or all of them when none is named. */
    async search(query: string, root: string, limit: number) {
      // The copies have each line of their project once more.
      const allowed = await allowedNow(root !== '')
      const searched = root ? [allowedFolder(allowed, root)] : allowed.folders
      const hits: { path: string; line: number; text: string }[] = []
      let truncated = !root && !allowed.isWhole
      for (const folder of searched) {
        const found = await fsSearch(folder, query, { limit: limit - hits.length })
        if (!found.ok && root) throw new Error(found.error || 'поиск не удался')
        hits.push(...found.hits)
        // The folder of one project may be gone: that must not keep the others from being searched.
        truncated ||= found.truncated || !found.ok
        if (hits.length >= limit) return { hits, truncated: true }
      }
      return { hits, truncated }
    },

    async changes(root: string) {
      return gitStatus(allowedFolder(await allowedNow(), root))
    },
  }
}

export type ProjectFiles = ReturnType<typeof createProjectFiles>
