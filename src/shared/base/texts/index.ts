export { cut, foldSpaces, searchable } from './texts.ts'
