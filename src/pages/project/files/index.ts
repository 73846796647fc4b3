export { useFiles } from './documents.ts'
export { PromptLibrary } from './prompts/prompt-library.tsx'
