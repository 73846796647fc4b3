import type { ReactNode } from 'react'
import { tip } from './tooltip.ts'
import './chip.css'

interface ChipProps {
  checked: boolean
  onChange(): void
  /** The chips of one name exclude each other; without a name each is on or off by itself. */
  name?: string
  /** Names a chip that only shows a picture. */
  label?: string
  children: ReactNode
}

/** A small choice that is lit while it is chosen. */
export const Chip = ({ checked, onChange, name, label, children }: ChipProps) => (
  <label className="ui-chip" {...(label && tip(label))}>
    <input type={name ? 'radio' : 'checkbox'} name={name} checked={checked} aria-label={label} onChange={onChange} />
    {children}
  </label>
)
