import type { HostingPlan, HostingPrice } from './records.ts'

const format = new Intl.NumberFormat('ru-RU', { maximumFractionDigits: 2 })

export const rubles = (kopecks: number): string => `${format.format(kopecks / 100)} ₽`

export const priceAt = (plan: HostingPlan, location: string): HostingPrice => plan.prices?.[location] ?? plan

/** The card pays for the first time only: who isn't told so loses the server, with what his site has stored. */
export const RENEWED_FROM_BALANCE =
  'Продлевается сервер только с баланса облака YeltoCode. Если денег там не хватит, он остановится, а потом удалится вместе с данными.'
