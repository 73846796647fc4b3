export { LimitFallbackBanner } from './fallback/banner.tsx'
export { fmtReset } from './reset-text.ts'
