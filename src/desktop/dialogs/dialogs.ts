import { stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { withDeadline } from '#shared/base'
import type { BoxView, ChooserView } from '#shared/window/dialogs'
import type { DesktopWindow, Dialogs, MessageBox } from '../types.ts'
import { type Dialog, type DialogDeps, showDialog } from './dialog-window.ts'
import { createFolder, type FileFilter, findPlaces, listFolder, openPath } from './folders.ts'

/** The height of a box is that of its text. */
const BOX = { width: 460, height: 160 }
const CHOOSER = { size: { width: 760, height: 520 }, minimum: { width: 600, height: 360 } }

/** The disk with the last folder may be away. */
const FIRST_FOLDER_MS = 1500

export function createDialogs(deps: DialogDeps): Dialogs {
  /** Where the last chooser was left. */
  let lastFolder = homedir()

  const ask = async ({ signal, ...box }: MessageBox, owner?: DesktopWindow, input?: string) => {
    const { defaultButton = 0, cancelButton = box.buttons.length - 1 } = box
    const view: BoxView = { ...box, kind: 'box', defaultButton, cancelButton, input }
    const { button = cancelButton, text } = await showDialog({ view, size: BOX, owner, signal }, deps)
    return { button, text }
  }

  const choose = async (
    title: string,
    filter: FileFilter,
    filterName: string,
    owner?: DesktopWindow,
    save?: { folder: string; name: string; careful?: true },
  ) => {
    const listing = listFolder(save?.folder ?? lastFolder, filter)
    const [places, last] = await Promise.all([findPlaces(), withDeadline(listing, FIRST_FOLDER_MS, () => undefined)])
    const first = !last || last.error ? await listFolder(homedir(), filter) : last
    const view: ChooserView = {
      kind: 'chooser',
      title,
      folders: filter.folders,
      filterName,
      places,
      first,
      saveName: save?.name,
      careful: save?.careful,
    }
    const calls: Dialog['calls'] = {
      async open(from, path) {
        const found = await openPath(from, path, filter)
        if ('folder' in found && !found.error) lastFolder = found.folder
        return found
      },
      create: createFolder,
    }
    const { text, name } = await showDialog({ ...CHOOSER, view, calls, owner }, deps)
    return text && name ? join(text, basename(name)) : text
  }

  return {
    message: async (box, parent) => (await ask(box, parent)).button,
    async prompt(message, text, parent, signal) {
      const box: MessageBox = { type: 'question', title: 'YeltoCode', message, buttons: ['ОК', 'Отмена'], signal }
      const answer = await ask(box, parent, text)
      return answer.button === 0 ? answer.text : undefined
    },
    openFile({ title, filters }, parent) {
      const named = filters.flatMap((filter) => filter.extensions.map((one) => one.toLowerCase()))
      const extensions = named.includes('*') ? [] : named
      return choose(title, { folders: false, extensions }, filters.map(({ name }) => name).join(', '), parent)
    },
    async saveFile({ title, ...first }, parent) {
      for (let save = first; ; ) {
        const path = await choose(title, { folders: true }, '', parent, save)
        const present = path && (await stat(path).catch(() => undefined))
        if (!present) return path
        const name = basename(path)
        save = { folder: dirname(path), name }
        const isFolder = present.isDirectory()
        const question = isFolder
          ? { message: `«${name}» — это папка. Выберите другое имя.`, buttons: ['ОК'] }
          : { message: `Файл «${name}» уже есть. Заменить его?`, buttons: ['Заменить', 'Отмена'], defaultButton: 1 }
        const { button } = await ask({ type: 'warning', title, ...question }, parent)
        if (button === 0 && !isFolder) return path
      }
    },
    openFolder: ({ title }, parent) => choose(title, { folders: true }, '', parent),
  }
}
