import { plainText } from '#shared/programs/markdown'
import type { PaletteEntry, Section } from './entry.ts'

/** The same keys on both layouts. */
const US = "`qwertyuiop[]asdfghjkl;'zxcvbnm,."
const RU = 'ёйцукенгшщзхъфывапролджэячсмитьбю'

const keysOf = (from: string, to: string) => new Map([...from].map((character, place) => [character, to[place] ?? '']))
const US_TO_RU = keysOf(US, RU)
const RU_TO_US = keysOf(RU, US)

/** The text as the same keys give it on the other layout. */
export function swapLayout(text: string): string {
  const lower = text.toLowerCase()
  const keys = /[а-яё]/.test(lower) ? RU_TO_US : US_TO_RU
  return [...lower].map((character) => keys.get(character) ?? character).join('')
}

/** Every word occurs somewhere; a query typed on the wrong layout counts as what was meant. */
export function paletteMatch(haystack: string, query: string): boolean {
  const text = haystack.toLowerCase()
  const finds = (wanted: string) =>
    wanted
      .split(/\s+/)
      .filter(Boolean)
      .every((word) => text.includes(word))
  return finds(query.toLowerCase()) || finds(swapLayout(query))
}

const matches = ({ label, keywords = '', sub = '', section }: PaletteEntry, query: string): boolean =>
  paletteMatch(`${label} ${keywords} ${sub} ${section}`, query)

const SECTION_ORDER: readonly Section[] = [
  'Ждут вас',
  'Панели',
  'Воркспейсы',
  'Промпты',
  'Сессии',
  'Чаты',
  'Расширения',
  'Действия',
]

/** Sections that would bury the rest before anything is typed. */
const LONG_SECTIONS: readonly Section[] = ['Промпты', 'Сессии', 'Расширения']
const EMPTY_SECTION_LIMIT = 25
/** After a year there are thousands. They show once something is typed. */
const MOST_CHATS = 25

/** Those with the words in their names come first: newer ones, whose last answers only mention them, would leave no room. */
function foundChats(found: readonly PaletteEntry[], query: string): PaletteEntry[] {
  const isNamed = ({ label }: PaletteEntry) => paletteMatch(label, query)
  return [...found.filter(isNamed), ...found.filter((chat) => !isNamed(chat))]
    .slice(0, MOST_CHATS)
    .map((chat) => ({ ...chat, sub: chat.sub && plainText(chat.sub) }))
}

/** The entries to show, by section; within one, as they were built. */
export function visibleEntries(entries: readonly PaletteEntry[], query: string): PaletteEntry[] {
  return SECTION_ORDER.flatMap((section) => {
    const found = entries.filter((entry) => entry.section === section && matches(entry, query))
    if (section === 'Чаты') return query.trim() ? foundChats(found, query) : []
    return !query.trim() && LONG_SECTIONS.includes(section) ? found.slice(0, EMPTY_SECTION_LIMIT) : found
  })
}
