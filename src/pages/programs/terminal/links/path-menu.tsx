import { useEffect } from 'react'
import {
  isBrowserViewable,
  isImagePath,
  isMediaPath,
  openFileOutside,
  openFolder,
  pathToFileUrl,
  viewerKind,
} from '#pages/kit/links'
import { knows } from '#pages/kit/system'
import { Menu, type MenuItem, showOverPage, tellWhy } from '#pages/kit/ui'
import { openUrlInPane } from '#pages/model/browser'
import { openInFiles } from '#pages/model/files'
import type { UsageEvent } from '#shared/online/statistics'
import { openImageLightbox } from '../images/lightbox.tsx'

export interface PathTarget {
  path: string
  isDir: boolean
  line?: number
}

export interface PathMenu {
  show(x: number, y: number, target: PathTarget): void
  close(): void
}

/** Of the one menu that the page has open. */
let closeOpenMenu = (): void => {}

function entriesFor(paneId: string, { path, isDir, line }: PathTarget): MenuItem[] {
  const open = () => void (isDir ? openFolder : openFileOutside)(path)
  const item = (label: string, run: () => void, event?: UsageEvent): MenuItem => ({
    label,
    run() {
      if (event) yelto.statsRecord(event)
      run()
    },
  })
  const preview = item('🔍 Открыть превью', () => openImageLightbox(path), 'image_preview_opened')
  const inBrowser = item('🌐 Открыть в браузере YeltoCode', () => {
    if (!openUrlInPane(pathToFileUrl(path), { paneId })) open()
  })
  const inEditor = item(line ? `📝 Открыть в редакторе, строка ${line}` : '📝 Открыть в редакторе', async () => {
    const found = knows('pathResolve') ? await yelto.pathResolve(path, '', true).catch(() => undefined) : undefined
    openInFiles(found?.path || path, { line, paneId })
  })
  const opening = isDir
    ? [item('📂 Открыть папку', open, 'open_path_explorer')]
    : [
        ...(isImagePath(path) ? [preview] : []),
        ...(isMediaPath(path) || viewerKind(path) ? [] : [inEditor]),
        item('📄 Открыть файл', open, 'open_path_explorer'),
        ...(isBrowserViewable(path) ? [inBrowser] : []),
      ]
  return [
    ...opening,
    item('🗂 Показать в папке', () => yelto.showItemInFolder(path), 'open_path_explorer'),
    item('📋 Копировать путь', () => void yelto.clipboardWrite(path).catch(tellWhy('Скопировать не удалось'))),
  ]
}

interface OpenMenuProps {
  at: { x: number; y: number }
  entries: readonly MenuItem[]
  onClose(): void
}

function OpenMenu({ at, entries, onClose }: OpenMenuProps) {
  useEffect(() => {
    addEventListener('blur', onClose)
    addEventListener('resize', onClose)
    return () => {
      removeEventListener('blur', onClose)
      removeEventListener('resize', onClose)
    }
  }, [onClose])
  return <Menu at={at} label="Файл в выводе" entries={entries} onClose={onClose} />
}

/** The menu of a path in a terminal's output. */
export function createMenuController(paneId: string): PathMenu {
  let closeOwn = (): void => {}
  return {
    show(x, y, target) {
      closeOpenMenu()
      const entries = entriesFor(paneId, target)
      closeOwn = showOverPage((close) => <OpenMenu at={{ x, y }} entries={entries} onClose={close} />)
      closeOpenMenu = closeOwn
    },
    close: () => closeOwn(),
  }
}
