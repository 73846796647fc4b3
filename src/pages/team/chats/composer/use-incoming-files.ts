import { type ClipboardEvent, type DragEvent, type RefObject, useState } from 'react'
import type { Attachments } from '#pages/model/chats'
import { type Range, resolveFiles, typePaths } from './paths.ts'

interface FileTarget {
  input: RefObject<HTMLTextAreaElement | null>
  /** Without attachments the paths of files are typed into the text. */
  attachments?: Attachments
  disabled?: boolean
  /** Leaves the keyboard where it is: a picture may come while the user writes elsewhere. */
  fill(text: string, caret?: number): void
  /** Some could not be taken, which the user is told. */
  onLost(): void
}

const carriesFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes('Files')

/** The ways in which files come to a composer. */
export function useIncomingFiles({ input, attachments, disabled, fill, onLost }: FileTarget) {
  const [dragging, setDragging] = useState(false)
  const [coming, setComing] = useState(0)

  async function take(files: FileList, range?: Range) {
    const field = input.current
    setComing((count) => count + 1)
    try {
      const given = [...files]
      const paths = await resolveFiles(given)
      if (paths.length < given.length) onLost()
      // The user may have typed on while a picture was saved, or have left for another view.
      const text = (input.current ?? field)?.value ?? ''
      if (attachments) attachments.attach(paths)
      else if (paths.length > 0) fill(...typePaths(text, paths, range ?? [text.length, text.length]))
    } finally {
      setComing((count) => count - 1)
    }
  }

  const dropZone = {
    'data-drag': dragging || undefined,
    onDragOver(event: DragEvent) {
      if (disabled || !carriesFiles(event)) return
      event.preventDefault()
      setDragging(true)
    },
    onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
      if (!currentTarget.contains(relatedTarget as Node | null)) setDragging(false)
    },
    onDrop(event: DragEvent) {
      setDragging(false)
      const { files } = event.dataTransfer
      if (disabled || (files.length === 0 && !attachments)) return
      event.preventDefault()
      input.current?.focus()
      if (files.length > 0) return void take(files)
      const dropped = event.dataTransfer.getData('text/plain')
      if (dropped) fill([input.current?.value, dropped].filter(Boolean).join(' '))
    },
  }

  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>) {
    const { files } = event.clipboardData
    if (files.length === 0) return
    event.preventDefault()
    void take(files, [event.currentTarget.selectionStart, event.currentTarget.selectionEnd])
  }

  return { dropZone, onPaste, areComing: coming > 0 }
}
