/** Of the values that all windows know together, those that outlive the application. */
export const LASTING_VALUES = [
  'typed',
  'drafts',
  'chat-inputs',
  'left-input',
  'shown-files',
  'new-task',
  'first-tasks',
] as const

export type LastingName = (typeof LASTING_VALUES)[number]

/** Of the same value the newest entry counts, whoever made it. */
export interface SharedEntry<T> {
  /** Undefined for what is gone. */
  value: T | undefined
  at: number
  /** The page that set it. */
  by: string
}

/** As it is kept, and as a page reads it. */
export const lastingText = <T>(key: string, entry: SharedEntry<T>): string => JSON.stringify([key, entry])
