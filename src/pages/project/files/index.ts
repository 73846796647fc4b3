export { PromptLibrary } from './prompts/prompt-library.tsx'
export { unsavedBelow, unsavedInPane } from './unsaved.ts'
