import { platformId } from '#pages/kit/system'
import { tellUser } from '#pages/kit/ui'
import { harnessOf, isForAgent, programCan } from '#shared/programs/harness'
import type { PaneCore } from './core.ts'
import { quotePath } from './path-quoting.ts'
import { leaveText } from './sleep.ts'

/** Keys wait for the paths; a site may take longer to give its picture. */
const HOLD_MS = 3000

const dragsFiles = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.some((type) => type === 'Files' || type === 'text/uri-list') ?? false

const NOTHING_TAKEN =
  'Вставить не удалось: терминал принимает файлы и картинки. Картинку с сайта сохраните на диск и перетащите файл.'

/** The first address of a dragged list, whose other lines may be comments. */
const firstAddress = (raw: string): string =>
  raw
    .split(/\r?\n/)
    .map((line) => line.trim())
    .find((line) => line && !line.startsWith('#')) ?? ''

async function orNothing<T>(request: Promise<T> | undefined): Promise<T | undefined> {
  try {
    return await request
  } catch {
    // One picture that can't be saved must not keep the others out.
    return undefined
  }
}

/** Paths of what was dropped; pictures that are no files yet are saved first. */
async function droppedPaths(files: readonly File[], raw: string): Promise<string[]> {
  const paths: string[] = []
  const saved: string[] = []
  for (const file of files) {
    const path = await yelto.pathForFile(file)
    if (path) {
      paths.push(path)
      continue
    }
    const bytes = file.type.startsWith('image/') && (await orNothing(file.arrayBuffer()))
    const picture = bytes && (await orNothing(yelto.saveImageBytes(new Uint8Array(bytes), file.type)))
    if (picture) saved.push(picture)
  }
  if (paths.length === 0 && saved.length === 0) {
    const address = firstAddress(raw)
    const picture = /^(?:https?:|data:image\/)/i.test(address) && (await orNothing(yelto.saveImageFromUrl(address)))
    if (picture) saved.push(picture)
  }
  return [...paths, ...saved]
}

/** Files and pictures dropped on the terminal arrive as paths. */
export function takeDrops(core: PaneCore): void {
  const { host, page, signal, state, widget } = core
  /** Enter events without their leave: they come for every element under the pointer. */
  let depth = 0

  const mark = (): void => {
    host.classList.toggle('terminal-drop-target', depth > 0)
  }

  /** Most agents ignore a paste while they ask. */
  const give = (text: string): void => {
    const waits = core.sleep.isAsked && isForAgent(page.pane()) && !programCan(harnessOf(page.pane()), 'keepsPastes')
    if (waits) leaveText(core.paneId, text)
    else core.clipboard.pasteText(text)
  }

  const handleDrop = async (files: readonly File[], raw: string): Promise<void> => {
    // What is typed from now on stands behind the paths.
    let put = core.input.order.reserve()
    const holding = setTimeout(() => {
      put(() => {})
      put = (paste) => paste()
    }, HOLD_MS)
    const paths = await droppedPaths(files, raw)
    clearTimeout(holding)
    const posixShell = platformId() !== 'win32' && !isForAgent(page.pane())
    put(() => {
      if (state.disposed || paths.length === 0) return
      give(`${paths.map((path) => quotePath(path, posixShell)).join(' ')} `)
    })
    if (state.disposed) return
    if (paths.length === 0) return void tellUser(NOTHING_TAKEN)
    if (paths.length < files.length) {
      const count = `${paths.length} из ${files.length}`
      void tellUser(`Вставлены не все файлы (${count}). Остальные сохраните на диск и перетащите оттуда.`)
    }
  }

  const on = (type: 'dragenter' | 'dragover' | 'dragleave' | 'drop', handle: (event: DragEvent) => void): void =>
    host.addEventListener(
      type,
      (event) => {
        if (!dragsFiles(event)) return
        event.preventDefault()
        event.stopPropagation()
        handle(event)
        mark()
      },
      { signal },
    )

  on('dragenter', () => depth++)
  on('dragover', ({ dataTransfer }) => {
    if (dataTransfer) dataTransfer.dropEffect = 'copy'
  })
  on('dragleave', () => {
    depth = Math.max(0, depth - 1)
  })
  on('drop', ({ dataTransfer }) => {
    depth = 0
    const raw = dataTransfer?.getData('text/uri-list') || dataTransfer?.getData('text/plain') || ''
    // At once: while a picture is saved, the user may turn to something else.
    page.onFocus()
    widget.term.focus()
    void handleDrop([...(dataTransfer?.files ?? [])], raw)
  })
}
