import { type MouseEvent, useRef } from 'react'
import type { Option } from './option.ts'
import './fields.css'

interface PickerProps<T extends string> {
  value: T
  options: readonly Option<T>[]
  onChange(value: T): void
  /** For screen readers. */
  label: string
  disabled?: boolean
}

/** The page is a reduced copy of itself. */
const isScaled = (): boolean => window.outerWidth < window.innerWidth

/**
 * Opens the list of a `<select>` in a scaled window when the button is let go, not at once: the browser may draw the list over
 * the control there, and the end of the same press would choose what lies there.
 */
export function useOpenOnRelease() {
  // A choice with the pointer sends the control a click of its own.
  const pressed = useRef(false)
  return {
    onMouseDown(event: MouseEvent<HTMLSelectElement>) {
      if (event.button !== 0 || !isScaled() || !('showPicker' in event.currentTarget)) return
      event.preventDefault()
      event.currentTarget.focus()
      pressed.current = true
    },
    onMouseLeave() {
      pressed.current = false
    },
    onClick({ currentTarget }: MouseEvent<HTMLSelectElement>) {
      if (pressed.current) currentTarget.showPicker()
      pressed.current = false
    },
  }
}

/** A drop-down list. A value that the options lack stays, as an entry of its own, until the user picks another. */
export function Picker<T extends string>({ value, options, onChange, label, disabled }: PickerProps<T>) {
  const opening = useOpenOnRelease()
  const known = options.some((option) => option.value === value)
  return (
    <select
      className="ui-input"
      value={value}
      disabled={disabled}
      aria-label={label}
      {...opening}
      onChange={({ target }) => onChange(target.value as T)}
    >
      {!known && <option value={value}>{value || '(пусто)'}</option>}
      {options.map((option) => (
        <option key={option.value} value={option.value} title={option.title} disabled={option.disabled}>
          {option.label}
        </option>
      ))}
    </select>
  )
}
