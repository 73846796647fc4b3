import type { ReactNode } from 'react'
import { tip } from './tooltip.ts'
import './fields.css'

export interface ToggleProps {
  checked: boolean
  onChange(on: boolean): void
  label: string
  /** Beside the label: a badge. */
  aside?: ReactNode
  hintText?: ReactNode
  tooltip?: string
  disabled?: boolean
  /** Depends on the toggle above it. */
  indent?: boolean
}

/** A checkbox with its label and hint; a click on any of them flips it. */
export const Toggle = ({ checked, onChange, label, aside, hintText, tooltip, disabled, indent }: ToggleProps) => (
  <label
    className="ui-toggle"
    data-disabled={disabled || undefined}
    data-indent={indent || undefined}
    {...(tooltip && tip(tooltip))}
  >
    <input
      type="checkbox"
      checked={checked}
      disabled={disabled}
      aria-label={label}
      onChange={({ target }) => onChange(target.checked)}
    />
    <span>
      {label}
      {aside}
      {hintText && <span className="ui-hint">{hintText}</span>}
    </span>
  </label>
)
