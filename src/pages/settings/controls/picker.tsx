import type { Option } from '#pages/model/settings'

export interface PickerProps {
  value: string
  options: readonly Option[]
  onChange(value: string): void
  /** For screen readers. */
  label?: string
}

/** A stored value that the options lack stays, as an entry of its own, until the user picks another. */
export function Picker({ value, options, onChange, label }: PickerProps) {
  const known = options.some(({ v }) => v === value)
  return (
    <select
      className="settings-picker"
      value={value}
      aria-label={label}
      onChange={({ target }) => onChange(target.value)}
    >
      {!known && <option value={value}>{value || '(пусто)'}</option>}
      {options.map(({ v, label: name }) => (
        <option key={v} value={v}>
          {name}
        </option>
      ))}
    </select>
  )
}
