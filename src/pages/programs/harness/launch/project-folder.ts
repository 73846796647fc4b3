import { ofApplication } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { serialQueue } from '#shared/base'

const ABSOLUTE = /^(?:[a-z]:[\\/]|\/)/i
const LAST_NUMBER = 'yelto.lastProject'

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
/** The next one has to see which name the last has taken. */
const turns = serialQueue()

const isTaken = async (path: string) => (await yelto.pathResolve(path, ''))?.exists ?? false

/** No number comes again: a site is known by the path it was published from, also when that folder has moved away. */
async function makeNextFolder(library: string): Promise<string> {
  for (let number = (Number(ofApplication.read(LAST_NUMBER)) || 0) + 1; ; number++) {
    const path = `${library}/project-${number}`
    if (await isTaken(path)) continue
    try {
      await yelto.fsMkdir(path, true)
      ofApplication.write(LAST_NUMBER, String(number))
      return path
    } catch (error) {
      // Another profile may have been faster.
      if (!(await isTaken(path))) throw error
    }
  }
}

async function prepare(): Promise<string> {
  const root = await resolveFolder(await makeNextFolder(await projectLibraryRoot()))
  if (!root) throw new Error('Не удалось создать папку проекта')
  return root
}

/** A fresh folder for a workspace that has none. */
export function prepareProjectRoot(workspaceId: string): Promise<string> {
  const running = preparing.get(workspaceId)
  if (running) return running
  const request = turns.run(prepare).finally(() => preparing.delete(workspaceId))
  preparing.set(workspaceId, request)
  return request
}
