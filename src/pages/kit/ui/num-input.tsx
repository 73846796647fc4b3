import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import './fields.css'

interface NumInputProps {
  /** The empty text: no number. */
  value: number | ''
  placeholder?: string
  min: number
  max: number
  step?: number
  disabled?: boolean
  /** For screen readers. */
  label: string
  /** Reports at every key, for a form with a button that saves it. */
  live?: boolean
  onCommit(value: number): void
}

/** Reports a whole number within its bounds once the user has finished; what is no number changes nothing. */
export function NumInput({ value, min, max, label, live, onCommit, ...input }: NumInputProps) {
  const field = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = useState<string>()

  function report(text: string) {
    const typed = Math.min(max, Math.max(min, Math.round(Number(text))))
    if (text.trim() && Number.isFinite(typed) && typed !== value) onCommit(typed)
  }

  const commit = useEffectEvent(() => {
    if (draft === undefined) return
    setDraft(undefined)
    report(draft)
  })

  useEffect(() => {
    const element = field.current
    // The native "change" event, which React doesn't pass on: after Enter, leaving, and each press of the arrows.
    const listener = () => commit()
    element?.addEventListener('change', listener)
    return () => {
      element?.removeEventListener('change', listener)
      // The page may close around a field that still has the focus.
      commit()
    }
  }, [])

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || draft === undefined) return
    event.preventDefault()
    event.stopPropagation()
    setDraft(undefined)
  }

  return (
    <input
      ref={field}
      type="number"
      className="ui-input ui-number"
      value={draft ?? value}
      min={min}
      max={max}
      aria-label={label}
      onChange={({ target }) => {
        setDraft(target.value)
        if (live) report(target.value)
      }}
      onKeyDown={onKeyDown}
      // Scrolling the page over a field with the focus would change the field's number instead.
      onWheel={({ currentTarget }) => currentTarget.blur()}
      {...input}
    />
  )
}
