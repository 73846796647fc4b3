export { ocrAvailable, recognize } from './recognize.ts'
