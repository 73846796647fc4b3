/** One choice of a picker, a segmented control or a row of chips. */
export interface Option<T extends string = string> {
  /** What is stored. */
  value: T
  label: string
  /** The option's tooltip. */
  title?: string
  /** Choosing it takes a protection away. */
  danger?: boolean
  /** The option stands in a picker's list, but cannot be chosen. */
  disabled?: boolean
}
