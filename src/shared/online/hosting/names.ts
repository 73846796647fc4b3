import type { HostedApp } from './records.ts'

/** An app's name is its subdomain. */
export const HOSTING_APP_NAME = /^[a-z\d](?:[a-z\d-]{0,30}[a-z\d])?$/

/** What frameworks write into the pages as they build them, by the beginning of its name. */
const BUILT_IN = /^(?:VITE|VUE_APP|REACT_APP|GATSBY|(?:NEXT|EXPO)_PUBLIC)_/

/** Whether every visitor can read a variable, whose new value gets there only by a new publication. */
export const isBuiltIntoPages = (variable: string): boolean => BUILT_IN.test(variable)

export const HOSTED_ADDONS = ['postgres', 'redis'] as const

const LATIN: Readonly<Record<string, string>> = Object.fromEntries(
  (
    'а a|б b|в v|г g|д d|е e|ё e|ж zh|з z|и i|й y|к k|л l|м m|н n|о o|п p|р r|с s|т t|у u|ф f|х h|ц c|ч ch|ш sh|щ sch|' +
    'ъ |ы y|ь |э e|ю yu|я ya'
  )
    .split('|')
    .map((pair) => pair.split(' ')),
)

/** Where a thread without a project works, or a teammate: these folders are all called alike, and only the id differs. */
const OWN_FOLDER = /[\\/](?:threads|agents)[\\/]((?:ag-)?[\da-f]{8})[\da-f-]*[\\/](?:files|home)$/

/** An app's name from the path of its folder; on a Mac the folder's "й" is two characters. */
export function hostingAppName(path: string): string {
  const folder = OWN_FOLDER.exec(path)?.[1] ?? path.split(/[\\/]/).findLast(Boolean) ?? ''
  const latin = [...folder.normalize('NFC').toLowerCase()].map((letter) => LATIN[letter] ?? letter).join('')
  const name = latin.replace(/[^a-z\d]+/g, '-').replace(/^-+|-+$/g, '')
  return name.slice(0, 32).replace(/-+$/, '') || 'app'
}

/**
 * What a project is called on a server: as it is there already, or else by its folder. `source` is the folder as servers
 * know it. By another name it would run there twice.
 */
export function knownAppName(own: string, source: string, apps: readonly HostedApp[]): string {
  const published = apps.filter((app) => app.source === source)
  if (published.length === 0 || published.some(({ name }) => name === own)) return own
  return published.reduce((one, other) => (other.updatedAt > one.updatedAt ? other : one)).name
}

const LOCATIONS: Readonly<Record<string, string>> = {
  de: 'Германия',
  fi: 'Финляндия',
  nl: 'Нидерланды',
  se: 'Швеция',
  pl: 'Польша',
  at: 'Австрия',
  fr: 'Франция',
  gb: 'Великобритания',
  us: 'США',
  sg: 'Сингапур',
  'ru-msk': 'Москва',
  'ru-spb': 'Санкт-Петербург',
}

export const hostingLocationName = (code: string): string =>
  Object.hasOwn(LOCATIONS, code) ? LOCATIONS[code]! : code.toUpperCase()

/** What one should know before ordering a server there; empty for most places. */
export const hostingLocationNote = (code: string): string =>
  code.startsWith('ru-')
    ? 'Модели OpenAI, Anthropic и Google не отвечают на запросы из России: приложению, которое обращается к ним напрямую, нужен сервер в другой стране.'
    : ''

/** Only the payment provider's own pages are opened; `hosts` are its domains. */
export function isPaymentPage(address: string, hosts: readonly string[]): boolean {
  const url = URL.canParse(address) ? new URL(address) : undefined
  return url?.protocol === 'https:' && hosts.some((host) => url.hostname === host || url.hostname.endsWith(`.${host}`))
}
