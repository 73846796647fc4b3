export { LimitFallbackBanner } from './fallback/banner.tsx'
