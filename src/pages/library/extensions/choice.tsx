import { Field, type Option, Picker } from '#pages/kit/ui'

interface ChoiceProps<T extends string> {
  label: string
  value: T
  options: readonly Option<T>[]
  onChange(value: T): void
}

/** A list with its name above it. */
export const Choice = <T extends string>({ label, ...picker }: ChoiceProps<T>) => (
  <Field label={label}>
    <Picker label={label} {...picker} />
  </Field>
)
