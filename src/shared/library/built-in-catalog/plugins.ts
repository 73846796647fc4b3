import type { CatalogItem } from '#shared/library/items'
import { type Glyph, iconOf } from './icons.ts'

const MARKETPLACE = 'claude-plugins-official'
const MARKETPLACE_REPO = 'https://github.com/anthropics/claude-plugins-official'

interface Plugin {
  slug: string
  title: string
  summary: string
  category: string
  glyph: Glyph
  /** Anthropic unless given; empty when unknown. */
  vendor?: string
  /** The plugin's own repository, when it lives outside the marketplace's. */
  repo?: string
  /** The plugin lies in the marketplace's folder for plugins that aren't Anthropic's. */
  external?: true
  license?: string
  pins?: CatalogItem['pins']
  /** Published by one person, not by a company for its own product. */
  personal?: true
}

const PLUGINS: readonly Plugin[] = [
  {
    slug: 'superpowers',
    title: 'Superpowers',
    summary: 'Скиллы для работы по шагам: обсудить замысел, составить план, написать тесты, найти ошибку',
    category: 'development',
    glyph: 'bolt',
    vendor: 'Jesse Vincent',
    repo: 'https://github.com/obra/superpowers',
    license: 'MIT',
    pins: { gitSha: 'b36e0829c6d0140e93cfef2ca599b1b07d4a7797' },
    personal: true,
  },
  {
    slug: 'code-review',
    title: 'Code Review',
    summary: 'Несколько агентов проверяют pull request и оставляют только уверенные замечания',
    category: 'development',
    glyph: 'review',
  },
  {
    slug: 'context7',
    title: 'Context7',
    summary: 'Свежая документация библиотек прямо в контексте агента',
    category: 'docs',
    glyph: 'book',
    vendor: 'Upstash',
    external: true,
  },
  {
    slug: 'code-simplifier',
    title: 'Code Simplifier',
    summary: 'Упрощает недавно изменённый код, не меняя его поведения',
    category: 'development',
    glyph: 'shorter',
  },
  {
    slug: 'github',
    title: 'GitHub',
    summary: 'Задачи, pull request и поиск по коду на GitHub',
    category: 'development',
    glyph: 'branch',
    vendor: 'GitHub',
    external: true,
  },
  {
    slug: 'playwright',
    title: 'Playwright',
    summary: 'Управление браузером: страницы, формы, снимки и проверки',
    category: 'development',
    glyph: 'browser',
    vendor: 'Microsoft',
    external: true,
  },
  {
    slug: 'claude-md-management',
    title: 'CLAUDE.md Management',
    summary: 'Проверяет файлы CLAUDE.md и дополняет их тем, что агент узнал за работу',
    category: 'productivity',
    glyph: 'note',
  },
  {
    slug: 'feature-dev',
    title: 'Feature Dev',
    summary: 'Новая функция по этапам: изучить код, продумать устройство, написать, проверить',
    category: 'development',
    glyph: 'blocks',
  },
  {
    slug: 'security-guidance',
    title: 'Security Guidance',
    summary: 'Предупреждает об опасных приёмах, когда агент правит код',
    category: 'security',
    glyph: 'shield',
    pins: { version: '2.0.7' },
  },
  {
    slug: 'typescript-lsp',
    title: 'TypeScript LSP',
    summary: 'Языковой сервер TypeScript и JavaScript: определения, ссылки и ошибки',
    category: 'development',
    glyph: 'code',
    pins: { version: '1.0.0' },
  },
  {
    slug: 'vercel',
    title: 'Vercel',
    summary: 'Публикация сайтов на Vercel и работа с их проектами',
    category: 'development',
    glyph: 'cloud',
    vendor: 'Vercel',
    repo: 'https://github.com/vercel/vercel-plugin',
    pins: { gitSha: '19606ac163fef2f8f967fa14ae13522d68efeccd' },
  },
  {
    slug: 'ralph-loop',
    title: 'Ralph Loop',
    summary: 'Повторяет одно задание по кругу, пока оно не будет выполнено',
    category: 'development',
    glyph: 'loop',
  },
  {
    slug: 'claude-code-setup',
    title: 'Claude Code Setup',
    summary: 'Изучает проект и советует, что настроить в Claude Code',
    category: 'productivity',
    glyph: 'sliders',
  },
  {
    slug: 'commit-commands',
    title: 'Commit Commands',
    summary: 'Команды, чтобы сделать коммит, отправить его и открыть pull request',
    category: 'productivity',
    glyph: 'branch',
  },
  {
    slug: 'figma',
    title: 'Figma',
    summary: 'Макеты Figma как основа для вёрстки',
    category: 'design',
    glyph: 'pen',
    vendor: 'Figma',
    repo: 'https://github.com/figma/mcp-server-guide',
    pins: { gitSha: '7f6562c4900fafb46e5e8fd3cc8ced954779bab3' },
  },
  {
    slug: 'supabase',
    title: 'Supabase',
    summary: 'Базы данных, вход пользователей и хранилище файлов Supabase',
    category: 'databases',
    glyph: 'database',
    vendor: 'Supabase',
    repo: 'https://github.com/supabase-community/supabase-plugin',
    pins: { gitSha: '8629243d1cd72309b533090a4c742f21747d02fa' },
  },
  {
    slug: 'pr-review-toolkit',
    title: 'PR Review Toolkit',
    summary: 'Агенты для разбора pull request: тесты, ошибки, типы и комментарии',
    category: 'development',
    glyph: 'review',
  },
  {
    slug: 'pyright-lsp',
    title: 'Pyright LSP',
    summary: 'Языковой сервер Python: проверка типов и переходы по коду',
    category: 'development',
    glyph: 'code',
    pins: { version: '1.0.0' },
  },
  {
    slug: 'chrome-devtools-mcp',
    title: 'Chrome DevTools',
    summary: 'Отладка страниц инструментами разработчика Chrome',
    category: 'development',
    glyph: 'browser',
    vendor: 'Chrome DevTools',
    repo: 'https://github.com/ChromeDevTools/chrome-devtools-mcp',
    pins: { gitSha: '614b4ebe23196dc0c657671ee52e7138f6d09017' },
  },
  {
    slug: 'telegram',
    title: 'Telegram',
    summary: 'Переписка с агентом через бота в Telegram',
    category: 'communications',
    glyph: 'chat',
    vendor: '',
    external: true,
    license: 'Apache-2.0',
  },
]

export const plugins: CatalogItem[] = PLUGINS.map(
  ({ slug, title, summary, category, glyph, vendor = 'Anthropic', repo, external, license, pins = {}, personal }) => {
    const folder = external ? 'external_plugins' : 'plugins'
    const isAnthropics = vendor === 'Anthropic'
    return {
      id: `plugin:${slug}`,
      kind: 'skill',
      slug,
      title: { en: title, ru: title },
      summary: { ru: summary },
      icon: iconOf(glyph, category),
      category,
      tags: ['plugin', 'claude-code', category],
      vendor: { name: vendor, verified: true, firstParty: !personal },
      license: license ?? (isAnthropics ? 'Apache-2.0' : null),
      homepage: repo ?? `${MARKETPLACE_REPO}/tree/main/${folder}/${slug}`,
      repo: repo ?? MARKETPLACE_REPO,
      popularity: {},
      updatedAt: null,
      runtime: 'none',
      inputs: [],
      install: {
        via: 'plugin',
        marketplace: MARKETPLACE,
        pluginId: `${slug}@${MARKETPLACE}`,
        codexPaths: [`~/.agents/skills/${slug}`],
      },
      pins,
      safety: {
        toolCount: null,
        toolsHash: '',
        notes: 'Устанавливается штатной командой Claude Code — `claude plugin install`.',
      },
    }
  },
)
