import type { ReactNode } from 'react'

export interface ToggleProps {
  checked: boolean
  onChange(on: boolean): void
  label: string
  hintText?: ReactNode
  disabled?: boolean
  /** Depends on the toggle above it. */
  indent?: boolean
}

/** The whole row flips it. */
export const Toggle = ({ checked, onChange, label, hintText, disabled, indent }: ToggleProps) => (
  <label className="settings-toggle" data-disabled={disabled || undefined} data-indent={indent || undefined}>
    <input
      type="checkbox"
      checked={checked}
      disabled={disabled}
      aria-label={label}
      onChange={({ target }) => onChange(target.checked)}
    />
    <span>
      {label}
      {hintText && <span className="settings-hint">{hintText}</span>}
    </span>
  </label>
)
