import { mkdir, readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, extname, isAbsolute, join, resolve } from 'node:path'
import type { Engine } from '../browser/engine.ts'
import { answerRequests, ORIGIN } from '../browser/origin.ts'
import type { Session } from '../protocol/devtools.ts'
import type { DesktopWindow, Dialogs, Displays, MessageBox } from '../types.ts'
import {
  ANSWER_BINDING,
  type BoxView,
  boxPage,
  type ChooserView,
  chooserPage,
  type DialogAnswer,
  type Listing,
} from './dialog-page.ts'

const BOX = { width: 460, height: 200 }
const CHOOSER = { width: 680, height: 500 }
/** Between light and dark, for the moment before the page knows which of them the desktop prefers. */
const UNKNOWN_BACKGROUND = '#888888'

interface DialogDeps {
  engine(): Promise<Engine>
  displays: Displays
}

interface DialogWindow {
  session: Session
  /** Gives the page as much height as it needs. */
  fit(height: number): Promise<void>
  close(): void
}

export interface EngineDialogs extends Dialogs {
  /** A message box with a field: the text, or undefined when it was left. */
  prompt(message: string, text: string, parent: DesktopWindow, signal: AbortSignal): Promise<string | undefined>
}

/** The folder's entries by name, folders first; hidden ones and files of other kinds are left out. */
export async function listFolder(path: string, view: Pick<ChooserView, 'folders' | 'extensions'>): Promise<Listing> {
  const folder = resolve(path)
  const parent = dirname(folder) === folder ? undefined : dirname(folder)
  try {
    const found = await readdir(folder, { withFileTypes: true })
    const entries = await Promise.all(
      found.map(async (entry) => {
        const full = join(folder, entry.name)
        const isFolder = entry.isSymbolicLink()
          ? await stat(full)
              .then((target) => target.isDirectory())
              .catch(() => false)
          : entry.isDirectory()
        return { name: entry.name, path: full, folder: isFolder }
      }),
    )
    const fits = (name: string) =>
      view.extensions.length === 0 || view.extensions.includes(extname(name).slice(1).toLowerCase())
    const shown = entries
      .filter(({ name, folder: isFolder }) => !name.startsWith('.') && (isFolder || (!view.folders && fits(name))))
      .sort((a, b) => Number(b.folder) - Number(a.folder) || a.name.localeCompare(b.name, 'ru', { numeric: true }))
    return { folder, parent, entries: shown }
  } catch {
    return { folder, parent, entries: [], error: 'Эту папку открыть нельзя' }
  }
}

export function createDialogs({ engine, displays }: DialogDeps): EngineDialogs {
  let lastId = 0
  /** Where the last chooser was left. */
  let lastFolder = homedir()

  /** Opens a small window; `onAnswer` hears the page, and `cancel` when the window was closed. */
  const open = async (
    title: string,
    htmlOn: (background?: string) => string,
    size: { width: number; height: number },
    parent: DesktopWindow | undefined,
    onAnswer: (answer: DialogAnswer, window: DialogWindow) => void,
  ) => {
    const { devtools, open: openWindow } = await engine()
    const background = parent?.backgroundColor()
    const backgroundColor = background ?? UNKNOWN_BACKGROUND
    const target = await openWindow({ name: `dialog${++lastId}`, title, backgroundColor })
    const { session } = target
    const { windowId } = await devtools.send<{ windowId: number }>('Browser.getWindowForTarget', {
      targetId: target.id,
    })
    const place = (height: number) => {
      const around = parent && !parent.isDestroyed() ? parent.bounds() : displays.primary().workArea
      const left = Math.round(around.x + (around.width - size.width) / 2)
      const top = Math.round(around.y + Math.max(0, (around.height - height) / 3))
      const bounds = { left, top, width: size.width, height }
      return devtools.send('Browser.setWindowBounds', { windowId, bounds }).catch(() => {})
    }
    // The parent stays below its question.
    const release = parent?.on('focus', () => void session.send('Page.bringToFront').catch(() => {}))
    const window: DialogWindow = {
      session,
      async fit(height) {
        try {
          const frame = await session.send<{ result: { value: number } }>('Runtime.evaluate', {
            expression: 'outerHeight - innerHeight',
          })
          await place(Math.ceil(height + frame.result.value))
        } catch {
          // Answered before it was measured.
        }
      },
      close: () => void devtools.send('Target.closeTarget', { targetId: target.id }).catch(() => {}),
    }
    target.onGone(() => {
      release?.()
      onAnswer({ kind: 'cancel' }, window)
    })
    session.on<{ payload: string }>('Runtime.bindingCalled', ({ payload }) => onAnswer(JSON.parse(payload), window))
    await Promise.all([
      place(size.height),
      answerRequests(session, target.id, async () => ({ type: 'text/html', body: htmlOn(background) })),
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: ANSWER_BINDING }),
    ])
    await Promise.all([session.send('Page.navigate', { url: `${ORIGIN}/dialog` }), target.resume()])
    return window
  }

  const ask = (view: BoxView, parent?: DesktopWindow, signal?: AbortSignal) =>
    new Promise<{ button: number; text?: string }>((done, reject) => {
      const cancelled = { button: view.cancelButton }
      const opened = open(
        view.title,
        (background) => boxPage(view, background),
        BOX,
        parent,
        (answer, window) => {
          if (answer.kind === 'height') void window.fit(answer.height)
          else {
            done(answer.kind === 'button' ? answer : cancelled)
            window.close()
          }
        },
      )
      opened.catch(reject)
      const cancel = () => {
        done(cancelled)
        opened.then((window) => window.close()).catch(() => {})
      }
      if (signal?.aborted) cancel()
      else signal?.addEventListener('abort', cancel, { once: true })
    })

  const choose = (view: ChooserView, parent?: DesktopWindow) =>
    new Promise<string | undefined>((done, reject) => {
      const show = async (path: string, { session }: DialogWindow) => {
        const listing = await listFolder(isAbsolute(path) ? path : join(lastFolder, path), view)
        if (!listing.error) lastFolder = listing.folder
        await session.send('Runtime.evaluate', { expression: `show(${JSON.stringify(listing)})` }).catch(() => {})
      }
      const settle = (path: string | undefined, window: DialogWindow) => {
        done(path)
        window.close()
      }
      open(
        view.title,
        (background) => chooserPage(view, background),
        CHOOSER,
        parent,
        async (answer, window) => {
          if (answer.kind === 'choose') settle(answer.path, window)
          else if (answer.kind === 'cancel') settle(undefined, window)
          else if (answer.kind === 'open') {
            const path = resolve(lastFolder, answer.path.replace(/^~(?=\/|$)/, homedir()))
            const isFile =
              !view.folders &&
              (await stat(path)
                .then((found) => found.isFile())
                .catch(() => false))
            if (isFile) settle(path, window)
            else await show(path, window)
          } else if (answer.kind === 'create') {
            const path = join(answer.folder, answer.name)
            await mkdir(path, { recursive: true }).catch((error) => console.error('[dialogs]', error.message))
            await show(path, window)
          }
        },
      ).catch(reject)
    })

  const viewOf = ({ defaultButton = 0, cancelButton, signal: _, ...box }: MessageBox): BoxView => ({
    ...box,
    defaultButton,
    cancelButton: cancelButton ?? box.buttons.length - 1,
  })

  return {
    message: async (box, parent) => (await ask(viewOf(box), parent, box.signal)).button,
    async prompt(message, text, parent, signal) {
      const buttons = ['ОК', 'Отмена']
      const view = viewOf({ type: 'question', title: 'YeltoCode', message, buttons })
      const answer = await ask({ ...view, input: text }, parent, signal)
      return answer.button === 0 ? answer.text : undefined
    },
    openFile: ({ title, filters }, parent) => {
      const extensions = filters.flatMap((filter) => filter.extensions.map((one) => one.toLowerCase()))
      const filterName = filters.map(({ name }) => name).join(', ')
      return choose(
        { title, folders: false, extensions: extensions.includes('*') ? [] : extensions, filterName },
        parent,
      )
    },
    openFolder: ({ title }, parent) => choose({ title, folders: true, extensions: [], filterName: '' }, parent),
  }
}
