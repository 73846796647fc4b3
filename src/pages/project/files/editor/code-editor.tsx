import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import type { ShownFile } from '#pages/model/files'
import { createWidget, type EditorSetup } from './widget.ts'

interface CodeEditorProps extends EditorSetup {
  /** The text is not that of the file. */
  edited: boolean
  /** A text to compare with. */
  other?: string
  /** A text that the user's took the place of. */
  replaced?: string
  /** A line to go to, or to ask for. */
  goTo?: Partial<ShownFile>
  onWent(): void
}

export function CodeEditor(props: CodeEditorProps) {
  const { path, text, readOnly, edited, other, replaced, goTo } = props
  const area = useRef<HTMLDivElement>(null)
  const widget = useRef<ReturnType<typeof createWidget>>(undefined)
  const wasEdited = useRef(edited)
  const changed = useEffectEvent(props.onChange)
  const save = useEffectEvent(props.onSave)
  const agree = useEffectEvent(props.onAgree)
  const went = useEffectEvent(props.onWent)
  const presentText = useEffectEvent(() => text)

  useLayoutEffect(() => {
    widget.current = createWidget(area.current!, {
      path,
      readOnly,
      text: presentText(),
      onChange: changed,
      onSave: save,
      onAgree: agree,
    })
    return widget.current.destroy
  }, [path, readOnly])

  // Before the next key can come: typed into the older text, it would be saved over the newer one.
  useLayoutEffect(() => {
    widget.current?.show(text, wasEdited.current || edited)
    wasEdited.current = edited
  }, [text, edited])

  // Once: whoever comes back to the file later has gone on from there.
  const remembered = useRef(replaced)
  useEffect(() => {
    if (replaced !== undefined && replaced !== remembered.current) widget.current?.remember(replaced)
    remembered.current = replaced
  }, [replaced])
  useEffect(() => widget.current?.compare(other), [other])
  useEffect(() => {
    if (!goTo) return
    widget.current?.goTo(goTo.line)
    went()
  }, [goTo])

  return <div ref={area} className="files-editor" />
}
