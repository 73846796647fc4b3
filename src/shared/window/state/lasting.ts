/** Of the values that all windows know together, those that outlive the application. */
export const LASTING_VALUES = ['typed', 'drafts', 'chat-inputs', 'shown-files'] as const

export type LastingName = (typeof LASTING_VALUES)[number]
