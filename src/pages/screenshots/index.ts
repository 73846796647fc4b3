export { estimateTokens, frac, OCR_CAP, pinsOf, quotePath } from './prompt-parts.ts'
export { hasPlaceholders, renderTemplate } from './template.ts'
