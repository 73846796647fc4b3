import type { Rows } from './rows.ts'

const ASKS =
  /Would you like to|Do you want to|Do you trust|Trust this folder\?|Make auto mode your default|Permission required|^Allow the .+ to run tool/
const CHOICE = /^(?:[›❯>]\s|\d+\.\s|Allow once|Yes$)/

/** The words of the question that an agent program shows, without its choices; empty when there is none. */
export function shownQuestion(rows: Rows): string {
  const lines = rows.map((row) => row.replace(/^[\s│┃]+/, '')).filter(Boolean)
  const start = lines.findLastIndex((line) => ASKS.test(line))
  const end = lines.findIndex((line, at) => at > start && CHOICE.test(line))
  return start < 0 || end < 0 ? '' : lines.slice(start, end).join(' ')
}
