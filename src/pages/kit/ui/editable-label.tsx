import { type KeyboardEvent, type SyntheticEvent, useRef, useState } from 'react'
import { giveBack } from '#pages/kit/keyboard'
import { tip } from './tooltip.ts'
import './ui.css'

export interface EditableLabelProps {
  value: string
  /** Called with a trimmed name that is not empty and not the old one. */
  onSubmit(value: string): void
  className?: string
  title?: string
  /** Keeps the double click from the views around the label. */
  stopPropagation?: boolean
}

const keep = (event: SyntheticEvent) => event.stopPropagation()

export function EditableLabel({
  value,
  onSubmit,
  className = '',
  title = 'Двойной клик — переименовать',
  stopPropagation,
}: EditableLabelProps) {
  const [editing, setEditing] = useState(false)
  /** Has the keyboard again when the name is typed. */
  const home = useRef<Element>(null)
  const noteHome = () => {
    if (document.activeElement !== document.body) home.current = document.activeElement
  }

  if (!editing) {
    return (
      // biome-ignore lint/a11y/noStaticElementInteractions: renaming has its own entry in the menus
      <span
        className={`ui-label ${className}`}
        {...tip(title)}
        onMouseDown={noteHome}
        onDoubleClick={(event) => {
          if (stopPropagation) event.stopPropagation()
          noteHome()
          setEditing(true)
        }}
      >
        {value}
      </span>
    )
  }

  return (
    <LabelEditor
      value={value}
      className={className}
      onSubmit={onSubmit}
      onEnd={() => setEditing(false)}
      onEndKey={() => giveBack(home.current)}
    />
  )
}

interface LabelEditorProps extends Pick<EditableLabelProps, 'value' | 'onSubmit' | 'className'> {
  onEnd(): void
  /** After an end by Enter or Escape: the keyboard needs a new place. */
  onEndKey(): void
}

/** The field in which a name is edited. Enter and leaving it submit, Escape doesn't. */
export function LabelEditor({ value, onSubmit, className = '', onEnd, onEndKey }: LabelEditorProps) {
  // Taking the field away makes it lose the focus, which must not end the edit a second time.
  const ended = useRef(false)
  /** What the field began with: an agent may have given another name meanwhile. */
  const [first] = useState(value)

  function end(typed?: string) {
    if (ended.current) return
    ended.current = true
    onEnd()
    const name = typed?.trim()
    if (name && name !== first && name !== value) onSubmit(name)
  }

  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    event.stopPropagation()
    if (event.nativeEvent.isComposing) return
    if (event.key !== 'Enter' && event.key !== 'Escape') return
    // Keeps the rest of the key press from where the focus goes: a terminal would run its line.
    event.preventDefault()
    end(event.key === 'Enter' ? event.currentTarget.value : undefined)
    onEndKey()
  }

  return (
    <input
      className={`ui-label-editor ${className}`}
      defaultValue={value}
      aria-label="Название"
      // biome-ignore lint/a11y/noAutofocus: the user has just asked to type here
      autoFocus
      onFocus={(event) => event.currentTarget.select()}
      onBlur={(event) => end(event.currentTarget.value)}
      onKeyDown={onKeyDown}
      onPointerDown={keep}
      onMouseDown={keep}
      onClick={keep}
      onDoubleClick={keep}
      onContextMenu={keep}
    />
  )
}
