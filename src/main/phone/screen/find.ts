import { foldSpaces, searchable } from '#shared/base'
import type { PhoneNode } from '../driver.ts'

const norm = (text: string) => foldSpaces(searchable(text))

/** How well the element fits; 0 when it does not. What can be used comes before what is only read. */
function scoreOf({ role, label, value = '', id = '', off }: PhoneNode, query: string): number {
  const texts = [label, value, id].map(norm)
  const fit = [
    texts.some((text) => text.includes(query)),
    texts.some((text) => text.startsWith(query)),
    texts.some((text) => text === query),
  ].filter(Boolean).length
  if (fit === 0) return 0
  return fit + (['text', 'img', 'ocr'].includes(role) ? 0 : 0.5) - (off ? 0.3 : 0)
}

/** The elements that fit the text best, from the top; with `nth` above 1 only that one of them. */
export function findByText(nodes: readonly PhoneNode[], query: string, nth = 1): PhoneNode[] {
  const wanted = norm(query)
  if (!wanted) return []
  const scores = nodes.map((node) => scoreOf(node, wanted))
  const least = Math.floor(scores.reduce((best, score) => Math.max(best, score), 0))
  const found = nodes.filter((_, index) => scores[index]! > 0 && scores[index]! >= least)
  return nth > 1 ? found.slice(nth - 1, nth) : found
}
