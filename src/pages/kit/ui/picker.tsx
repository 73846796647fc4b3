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

/** A drop-down list. A value that the options lack stays, as an entry of its own, until the user picks another. */
export function Picker<T extends string>({ value, options, onChange, label, disabled }: PickerProps<T>) {
  const known = options.some((option) => option.value === value)
  return (
    <select
      className="ui-input"
      value={value}
      disabled={disabled}
      aria-label={label}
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
