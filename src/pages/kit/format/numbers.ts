const plurals = new Intl.PluralRules('ru')

/** The word that goes with a number: the forms are those for 1, for 2 and any fraction, and for 5. */
export function plural(count: number, one: string, few: string, many: string): string {
  const rule = plurals.select(count)
  if (rule === 'one') return one
  return rule === 'many' ? many : few
}

const withDecimal = (value: number): string => value.toFixed(1).replace(/\.0$/, '')

export function fmtTokens(count: number): string {
  if (!Number.isFinite(count) || count <= 0) return '0'
  if (count < 1000) return String(Math.round(count))
  if (count < 10_000) return `${withDecimal(count / 1000)}k`
  const thousands = Math.round(count / 1000)
  return thousands < 1000 ? `${thousands}k` : `${withDecimal(count / 1_000_000)}M`
}

export const panesCounted = (count: number): string => `${count} ${plural(count, 'панель', 'панели', 'панелей')}`
