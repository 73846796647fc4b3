import { Field } from './field.tsx'

interface SliderProps {
  /** Names the value, too. */
  label: string
  hintText?: string
  min: number
  max: number
  value: number
  disabled?: boolean
  onChange(position: number): void
  /** The pointer lets go of it. */
  onRelease?(): void
}

export const Slider = ({ label, hintText, onChange, onRelease, ...range }: SliderProps) => (
  <Field label={label} hintText={hintText}>
    <input
      type="range"
      className="ui-slider"
      aria-label={label}
      onChange={({ target }) => onChange(target.valueAsNumber)}
      onMouseUp={onRelease}
      {...range}
    />
  </Field>
)
