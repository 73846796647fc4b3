import type { IconName } from '#pages/kit/icons'
import type { CatalogItem, LocalText } from '#shared/library/items'

interface Category {
  name: string
  icon: IconName
}

const CATEGORY_META: Readonly<Record<string, Category>> = {
  productivity: { name: 'Продуктивность', icon: 'sparkle' },
  development: { name: 'Разработка', icon: 'prompt' },
  databases: { name: 'Базы данных', icon: 'server' },
  design: { name: 'Дизайн', icon: 'canvas' },
  monitoring: { name: 'Мониторинг', icon: 'usage' },
  payments: { name: 'Платежи', icon: 'credit-card' },
  communications: { name: 'Коммуникации', icon: 'send' },
  ai: { name: 'ИИ и модели', icon: 'brain' },
  docs: { name: 'Документы', icon: 'file' },
  security: { name: 'Безопасность', icon: 'shield' },
}

const categoryOf = (id = ''): Category => CATEGORY_META[id] ?? { name: 'Прочее', icon: 'more' }
export const categoryName = (id?: string): string => categoryOf(id).name
export const categoryIcon = (id?: string): IconName => categoryOf(id).icon

export type LibraryType = 'mcp' | 'skill' | 'plugin' | 'prompt' | 'extension'

export const libraryType = ({ libraryType, install, kind }: CatalogItem): LibraryType =>
  libraryType || (install.via === 'plugin' ? 'plugin' : kind)

const TYPE_LABELS: Readonly<Record<LibraryType, string>> = {
  mcp: 'MCP',
  skill: 'Скилл',
  plugin: 'Плагин',
  prompt: 'Промпт',
  extension: 'Расширение',
}

export const typeLabel = (item: CatalogItem): string => TYPE_LABELS[libraryType(item)]

export const ru = (text?: LocalText): string => (text?.ru || text?.en || '').trim()

export const itemName = ({ title, slug }: CatalogItem): string => ru(title) || slug

const MILLION = 1_000_000

export function formatInstalls(count: number): string {
  if (count >= MILLION) return `${(count / MILLION).toFixed(1).replace('.', ',')} млн`
  return count >= 1000 ? `${Math.round(count / 1000)} тыс.` : String(count)
}

const numbers = ({ popularity: { installs, stars } }: CatalogItem) => ({
  installs: Number(installs) || 0,
  stars: Number(stars) || 0,
})

/** Empty where the catalog names no number, which is no zero. */
export function popularityLabel(item: CatalogItem): string {
  if ((item.popularity.installs ?? item.popularity.stars ?? '') === '') return ''
  const { installs, stars } = numbers(item)
  return installs > 0 ? `↓ ${formatInstalls(installs)}` : `★ ${formatInstalls(stars)}`
}

/** Items with more of it stand higher. */
export function popularityScore(item: CatalogItem): number {
  const { installs, stars } = numbers(item)
  return installs * 10 + stars
}

/** One or two letters for an item without a picture. */
export function monogram(name: string): string {
  const [first, second] = name.replace(/[^\p{L}\p{N} ]/gu, ' ').match(/\S+/g) ?? []
  if (!first) return '·'
  const letters = [...first]
  return (second ? letters[0] + [...second][0]! : letters.slice(0, 2).join('')).toUpperCase()
}

/** Each item keeps its colour. */
export function monogramHue(id: string): number {
  let hue = 0
  for (let at = 0; at < id.length; at++) hue = (hue * 31 + id.charCodeAt(at)) % 360
  return hue
}

/** To which version the catalog holds the item; empty when it names none. */
export function pinLabel({ pins: { version, gitSha, package: name } }: CatalogItem): string {
  if (version) return `версия ${version}`
  return gitSha ? `коммит ${gitSha.slice(0, 7)}` : (name ?? '')
}

export const needsSecret = ({ inputs }: CatalogItem): boolean => inputs.some(({ type }) => type === 'secret')

interface Requirement {
  label: string
  title: string
}

const RUNTIMES: Readonly<Record<string, Requirement>> = {
  docker: { label: 'Docker', title: 'Запускается в контейнере Docker' },
  npx: { label: 'Node', title: 'Запускается через npx (нужен Node.js)' },
  uvx: { label: 'Python', title: 'Запускается через uvx (нужен Python/uv)' },
}

export function requireBadges(item: CatalogItem): Requirement[] {
  const badges: Requirement[] = []
  if (item.runtime === 'remote') {
    badges.push({ label: 'Удалённый', title: 'Работает на стороне сервиса — на компьютер ничего не ставится' })
  }
  if (needsSecret(item)) badges.push({ label: 'Нужен ключ', title: 'Понадобится токен доступа к сервису' })
  const runtime = RUNTIMES[item.runtime ?? '']
  if (runtime) badges.push(runtime)
  return badges
}

const VIA_LABELS: Readonly<Record<string, string>> = {
  'mcp-add-json': 'Подключение MCP-сервера командой Claude Code',
  plugin: 'Плагин Claude Code из проверенного каталога',
  'skill-copy': 'Папка скилла с инструкциями для агента',
}

export const viaLabel = ({ install }: CatalogItem): string => VIA_LABELS[install.via] ?? ''

/** Claude Code reads its list of MCP servers only when it starts. */
export const needsRestart = ({ install }: CatalogItem): boolean => install.via === 'mcp-add-json'
