import { useSettingsStore } from '#pages/model/settings'

const ABSOLUTE = /^(?:[a-z]:[\\/]|\/)/i
/** Enough to be the only one, and short enough for the address of a site. */
const ID_LENGTH = 8

/** The folder as the file system names it; nothing for what is no folder. */
export async function resolveFolder(path: string): Promise<string | undefined> {
  const found = await yelto.pathResolve(path, '')
  return found?.exists && found.isDir ? found.path : undefined
}

/** Where the folders of new projects are; made when it isn't there yet. */
export async function projectLibraryRoot(): Promise<string> {
  const home = await resolveFolder('~')
  if (!home) throw new Error('Не удалось найти домашнюю папку')
  const wanted = useSettingsStore.getState().settings.yeltWorkspacesRoot?.trim() || '~/YeltoCode'
  const path = wanted.replace(/^~(?=[\\/]|$)/, () => home)
  if (!ABSOLUTE.test(path)) throw new Error('Укажите полный путь к библиотеке в настройках')
  await yelto.fsMkdir(path)
  const library = await resolveFolder(path)
  if (!library) throw new Error(`Библиотека недоступна: ${path}`)
  return library
}

/** By workspace: two views that ask at the same time get one folder. */
const preparing = new Map<string, Promise<string>>()

/** Never called like an earlier one: a site that was published from a folder since moved away is known by its path. */
async function prepare(workspaceId: string): Promise<string> {
  const path = `${await projectLibraryRoot()}/project-${workspaceId.slice(0, ID_LENGTH)}`
  await yelto.fsMkdir(path, true).catch(async (error) => {
    // Another window that shows the workspace may have been faster.
    if (!(await resolveFolder(path))) throw error
  })
  const root = await resolveFolder(path)
  if (!root) throw new Error('Не удалось создать папку проекта')
  return root
}

/** A fresh folder for a workspace that has none. */
export function prepareProjectRoot(workspaceId: string): Promise<string> {
  const running = preparing.get(workspaceId)
  if (running) return running
  const request = prepare(workspaceId).finally(() => preparing.delete(workspaceId))
  preparing.set(workspaceId, request)
  return request
}
