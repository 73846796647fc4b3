export interface SavedPrompt {
  id: string
  title: string
  body: string
  tags?: readonly string[]
  createdAt: number
}

/** Without the id of a stored prompt it makes a new one; what it leaves out stays as it is. */
export type PromptChange = Partial<Omit<SavedPrompt, 'createdAt'>>

/** Trimmed, none empty, none twice. */
export const cleanTags = (tags: readonly string[]): string[] => [
  ...new Set(tags.map((tag) => tag.trim()).filter(Boolean)),
]
