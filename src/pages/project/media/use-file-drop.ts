import { type DragEvent, useState } from 'react'
import { viewerKind } from '#pages/kit/links'
import { knows } from '#pages/kit/system'
import { tellUser } from '#pages/kit/ui'
import type { MediaItem } from '#shared/window/state'

function itemOf(file: File): MediaItem[] {
  const path = yelto.pathForFile(file)
  if (!path || !viewerKind(path)) return []
  return [{ path, ...(file.lastModified > 0 && { mtimeMs: file.lastModified }) }]
}

/** Takes dropped files that the viewer can show; `over` while some are held above the element. */
export function useFileDrop(onItems: (items: MediaItem[]) => void) {
  const [over, setOver] = useState(false)

  function accept(event: DragEvent) {
    if (!event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'copy'
    setOver(true)
  }

  const events = {
    onDragEnter: accept,
    onDragOver: accept,
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false)
    },
    onDrop(event: DragEvent) {
      setOver(false)
      const files = [...event.dataTransfer.files]
      if (files.length === 0 || !knows('pathForFile')) return
      event.preventDefault()
      event.stopPropagation()
      const items = files.flatMap(itemOf)
      if (items.length > 0) onItems(items)
      else void tellUser('Сюда можно добавить картинки, видео, звук и PDF, которые сохранены на диске.')
    },
  }
  return { over, events }
}
