export { useExtensions } from './use-extensions.ts'
