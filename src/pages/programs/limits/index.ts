export { LimitFallbackBanner } from './fallback/banner.tsx'
export { LimitGauges } from './gauges/limit-gauges.tsx'
