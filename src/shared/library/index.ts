export type * from './extensions.ts'
export { cleanTags, type PromptChange, type SavedPrompt } from './prompts.ts'
export { parseFrontmatter, validateSlug } from './skill-text.ts'
