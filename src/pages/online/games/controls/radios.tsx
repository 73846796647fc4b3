import type { CSSProperties, ReactNode } from 'react'
import { arrowKeys, tip } from '#pages/kit/ui'

interface RadioOption<T extends string> {
  value: T
  children: ReactNode
  /** The option's tooltip. */
  title?: string
  style?: CSSProperties
}

interface Props<T extends string> {
  value: T
  options: readonly RadioOption<NoInfer<T>>[]
  onChange(value: NoInfer<T>): void
  /** For screen readers. */
  label: string
  className: string
}

const moveFocus = arrowKeys({ grid: true })

/** Tiles of which one is chosen. One stop for Tab; the arrow keys move between them, Enter chooses. */
export const Radios = <T extends string>({ value, options, onChange, label, className }: Props<T>) => (
  <div className={className} role="radiogroup" aria-label={label} onKeyDown={moveFocus}>
    {options.map((option) => (
      // biome-ignore lint/a11y/useSemanticElements: a row of buttons, not a form
      <button
        key={option.value}
        type="button"
        role="radio"
        aria-checked={option.value === value}
        tabIndex={option.value === value ? 0 : -1}
        style={option.style}
        onClick={() => onChange(option.value)}
        {...(option.title && tip(option.title))}
      >
        {option.children}
      </button>
    ))}
  </div>
)
