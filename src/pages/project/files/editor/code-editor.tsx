import { useEffectEvent, useLayoutEffect, useRef } from 'react'
import { createWidget, type EditorSetup } from './widget.ts'

export function CodeEditor({ path, text, readOnly, onChange, onSave }: EditorSetup) {
  const area = useRef<HTMLDivElement>(null)
  const widget = useRef<ReturnType<typeof createWidget>>(undefined)
  const changed = useEffectEvent(onChange)
  const save = useEffectEvent(onSave)
  const presentText = useEffectEvent(() => text)

  useLayoutEffect(() => {
    widget.current = createWidget(area.current!, {
      path,
      readOnly,
      text: presentText(),
      onChange: changed,
      onSave: save,
    })
    return widget.current.destroy
  }, [path, readOnly])

  // Before the next key can come: typed into the older text, it would be saved over the newer one.
  useLayoutEffect(() => widget.current?.show(text), [text])

  return <div ref={area} className="files-editor" />
}
