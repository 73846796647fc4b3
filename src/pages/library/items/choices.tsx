import { useId } from 'react'
import { type Option, tip } from '#pages/kit/ui'

interface ChoicesProps<T extends string> {
  /** For screen readers. */
  label: string
  value: T
  options: readonly Option<NoInfer<T>>[]
  onChange(value: NoInfer<T>): void
}

/** A few answers of which one holds. One that can't be chosen now still tells why. */
export function Choices<T extends string>({ label, value, options, onChange }: ChoicesProps<T>) {
  const name = useId()
  return (
    <div className="lib-choices" role="radiogroup" aria-label={label}>
      {options.map(({ value: option, label, title, disabled }) => (
        <label key={option} data-disabled={disabled || undefined} {...(title && tip(title))}>
          <input
            type="radio"
            name={name}
            checked={option === value}
            disabled={disabled}
            onChange={() => onChange(option)}
          />
          {label}
        </label>
      ))}
    </div>
  )
}
