export * from './messages.ts'
export type * from './ocr.ts'
