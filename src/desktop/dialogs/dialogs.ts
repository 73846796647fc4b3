import { homedir } from 'node:os'
import type { BoxView, ChooserView } from '#shared/dialogs'
import type { DesktopWindow, Dialogs, MessageBox } from '../types.ts'
import { type Dialog, type DialogDeps, showDialog } from './dialog-window.ts'
import { createFolder, type FileFilter, findPlaces, listFolder, openPath } from './folders.ts'

/** The height of a box is that of its text. */
const BOX = { width: 460, height: 160 }
const CHOOSER = { size: { width: 760, height: 520 }, minimum: { width: 600, height: 360 } }

export interface EngineDialogs extends Dialogs {
  /** A message box with a field: the text, or undefined when it was left. */
  prompt(message: string, text: string, parent: DesktopWindow, signal: AbortSignal): Promise<string | undefined>
}

export function createDialogs(deps: DialogDeps): EngineDialogs {
  /** Where the last chooser was left. */
  let lastFolder = homedir()

  const ask = async ({ signal, ...box }: MessageBox, owner?: DesktopWindow, input?: string) => {
    const { defaultButton = 0, cancelButton = box.buttons.length - 1 } = box
    const view: BoxView = { ...box, kind: 'box', defaultButton, cancelButton, input }
    const { button = cancelButton, text } = await showDialog({ view, size: BOX, owner, signal }, deps)
    return { button, text }
  }

  const choose = async (title: string, filter: FileFilter, filterName: string, owner?: DesktopWindow) => {
    const [places, last] = await Promise.all([findPlaces(), listFolder(lastFolder, filter)])
    const first = last.error ? await listFolder(homedir(), filter) : last
    const view: ChooserView = { kind: 'chooser', title, folders: filter.folders, filterName, places, first }
    const calls: Dialog['calls'] = {
      async open(from, path) {
        const found = await openPath(from, path, filter)
        if ('folder' in found && !found.error) lastFolder = found.folder
        return found
      },
      create: createFolder,
    }
    return (await showDialog({ ...CHOOSER, view, calls, owner }, deps)).text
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
    openFolder: ({ title }, parent) => choose(title, { folders: true }, '', parent),
  }
}
