import type { RouterModel } from '#shared/online/router'

const RUBLES: Intl.NumberFormatOptions = { minimumFractionDigits: 2, maximumFractionDigits: 2 }

export const rubles = (kopecks: number): string => `${(kopecks / 100).toLocaleString('ru-RU', RUBLES)} ₽`

/** A model in a list: its name, its price, and that it does not answer now. */
export function modelOption({ label, inKopPerMtok: input, outKopPerMtok: output, live }: RouterModel): string {
  const price = input || output ? ` · ${rubles(input)} / ${rubles(output)} за 1M` : ''
  return label + price + (live ? '' : ' · сейчас не отвечает')
}
