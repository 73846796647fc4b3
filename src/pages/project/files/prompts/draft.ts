import { cleanTags, type PromptChange, type SavedPrompt } from '#shared/library/items'

export interface PromptDraft {
  /** Null until it is saved. */
  id: string | null
  title: string
  body: string
  /** Separated by commas. */
  tags: string
}

export const emptyDraft: PromptDraft = { id: null, title: '', body: '', tags: '' }

export const draftOf = ({ id, title, body, tags = [] }: SavedPrompt): PromptDraft => ({
  id,
  title,
  body,
  tags: tags.join(', '),
})

export const changeOf = ({ id, title, body, tags }: PromptDraft): PromptChange => ({
  ...(id !== null && { id }),
  title: title.trim(),
  body,
  tags: cleanTags(tags.split(',')),
})

export const isSame = (one: PromptDraft, other: PromptDraft | undefined): boolean =>
  one.title === other?.title && one.body === other.body && one.tags === other.tags
