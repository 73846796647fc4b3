import { lazyView } from '#pages/kit/ui'
import type { PagePart } from '#pages/model/parts'
import { initLimitFallback } from './fallback/watcher.ts'
import { LimitGauges } from './gauges/limit-gauges.tsx'
import { initLimits } from './store.ts'

export const limitsPart: PagePart = {
  settingsPages: { limits: lazyView(async () => (await import('./limits-page.tsx')).LimitsPage) },
  gauges: { limits: LimitGauges },
  watchers: { limits: initLimits, limitFallback: initLimitFallback },
}
