export { useFiles } from './documents.ts'
