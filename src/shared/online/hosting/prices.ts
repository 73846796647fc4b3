import type { HostingPlan, HostingPrice } from './records.ts'

const format = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 2 })

export const rubles = (kopecks: number): string => `${format.format(kopecks / 100)} ₽`

export const priceAt = (plan: HostingPlan, location: string): HostingPrice => plan.prices?.[location] ?? plan
