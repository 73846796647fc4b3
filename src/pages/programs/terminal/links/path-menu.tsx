import { useEffect } from 'react'
import { isBrowserViewable, isImagePath, pathToFileUrl } from '#pages/kit/links'
import { Menu, type MenuItem, showOverPage } from '#pages/kit/ui'
import { openUrlInPane } from '#pages/model/browser'
import type { UsageEvent } from '#shared/online/statistics'
import { openImageLightbox } from '../images/lightbox.tsx'

export interface PathMenu {
  show(x: number, y: number, path: string, isDir: boolean): void
  close(): void
}

/** Of the one menu that the page has open. */
let closeOpenMenu = (): void => {}

function entriesFor(paneId: string, path: string, isDir: boolean): MenuItem[] {
  async function open(): Promise<void> {
    const failure = await yelto.openPath(path)
    if (failure) console.warn('[terminal-links] не удалось открыть путь:', failure)
  }
  const item = (label: string, run: () => void, event?: UsageEvent): MenuItem => ({
    label,
    run() {
      if (event) yelto.statsRecord(event)
      run()
    },
  })
  const preview = item('🔍 Открыть превью', () => openImageLightbox(path), 'image_preview_opened')
  const inBrowser = item('🌐 Открыть в браузере YeltoCode', () => {
    if (!openUrlInPane(pathToFileUrl(path), { paneId })) void open()
  })
  const opening = isDir
    ? [item('📂 Открыть папку', open, 'open_path_explorer')]
    : [
        ...(isImagePath(path) ? [preview] : []),
        item('📄 Открыть файл', open, 'open_path_explorer'),
        ...(isBrowserViewable(path) ? [inBrowser] : []),
      ]
  return [
    ...opening,
    item('🗂 Показать в папке', () => yelto.showItemInFolder(path), 'open_path_explorer'),
    item('📋 Копировать путь', () => void yelto.clipboardWrite(path)),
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
    show(x, y, path, isDir) {
      closeOpenMenu()
      const entries = entriesFor(paneId, path, isDir)
      closeOwn = showOverPage((close) => <OpenMenu at={{ x, y }} entries={entries} onClose={close} />)
      closeOpenMenu = closeOwn
    },
    close: () => closeOwn(),
  }
}
