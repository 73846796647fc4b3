import { type ClipboardEvent, type DragEvent, type RefObject, useState } from 'react'
import type { Attachments } from '#pages/model/chats'
import { type Range, resolveFiles, typePaths } from './paths.ts'

interface FileTarget {
  input: RefObject<HTMLTextAreaElement | null>
  /** Without attachments the paths of files are typed into the text. */
  attachments?: Attachments
  disabled?: boolean
  write(text: string, caret?: number): void
}

const carriesFiles = ({ dataTransfer }: DragEvent): boolean => dataTransfer.types.includes('Files')

/** The ways in which files come to a composer. */
export function useIncomingFiles({ input, attachments, disabled, write }: FileTarget) {
  const [dragging, setDragging] = useState(false)

  /** Read from the input: the user may have typed on while a picture was saved. */
  const textNow = () => input.current?.value ?? ''

  async function take(files: FileList, range?: Range) {
    const paths = await resolveFiles([...files])
    const text = textNow()
    if (attachments) attachments.attach(paths)
    else if (paths.length > 0) write(...typePaths(text, paths, range ?? [text.length, text.length]))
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
      if (files.length > 0) return void take(files)
      const dropped = event.dataTransfer.getData('text/plain')
      if (dropped) write([textNow(), dropped].filter(Boolean).join(' '))
    },
  }

  function onPaste(event: ClipboardEvent<HTMLTextAreaElement>) {
    const { files } = event.clipboardData
    if (files.length === 0) return
    event.preventDefault()
    void take(files, [event.currentTarget.selectionStart, event.currentTarget.selectionEnd])
  }

  return { dropZone, onPaste }
}
