import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { FolderRules } from './copy-items.ts'
import type { Joining } from './copy-join.ts'
import { claudeJsonOf, type ProfilePaths, pathsFor } from './data-roots.ts'
import { type JsonObject, parseJsonObject } from './json-object.ts'
import { validState } from './state-store.ts'

/** The same function gives the item's place in the source and in the target profile. */
type Place = (paths: ProfilePaths, id: string) => string

export type CopyItem = {
  from: Place
  /** Only goes along with the rest of its category: alone it is no data of that kind. */
  along?: true
} & (
  | {
      kind: 'file'
      /** a running profile keeps its server's port and token under the same name: that is not user data */
      sharedWithServer?: true
    }
  | {
      kind: 'list'
      rules: Joining
      /** the values of older versions may be unsealed */
      sealed?: true
    }
  | { kind: 'dir'; rules?: FolderRules }
)

export interface CopyCategory {
  id: string
  label: string
  hint: string
  sensitive?: true
  items: readonly CopyItem[]
}

const file = (from: Place): CopyItem => ({ kind: 'file', from })
const list = (from: Place, lists: readonly string[], more: Omit<Joining, 'lists'> = {}): CopyItem => ({
  kind: 'list',
  from,
  rules: { lists, ...more },
})
const sealedList = (...given: Parameters<typeof list>): CopyItem => ({ ...list(...given), sealed: true }) as CopyItem
const dir = (from: Place, rules?: FolderRules): CopyItem => ({ kind: 'dir', from, rules })

const MEDIA: FolderRules = { lists: { 'index.json': { lists: ['items'] } } }

const PLUGINS: FolderRules = {
  lists: { 'installed_plugins.json': { lists: ['plugins'] }, 'known_marketplaces.json': { lists: [''] } },
  whole: /^(marketplaces\/[^/]+|cache(\/[^/]+){3})/,
}

/** Of an account of Codex. They may have gone on in the target since they were copied. */
const CONVERSATIONS = /^[^/]+\/codex\/(archived_)?sessions\//

/** Saving a password replaces the one of the same name and site, whatever its id is. */
const loginKey = ({ profileId, origin, username }: JsonObject) =>
  `${profileId}|${origin}|${String(username).toLowerCase()}`

export const COPY_CATEGORIES: readonly CopyCategory[] = [
  {
    id: 'settings',
    label: 'Настройки приложения',
    hint: 'Тема, шрифт, команды агентов, горячие клавиши, звуки',
    items: [file(({ app }) => join(app, 'settings.json'))],
  },
  {
    id: 'workspaces',
    label: 'Воркспейсы и панели',
    hint: 'Вместе с путями к вашим проектам — в чистом профиле они будут видны',
    sensitive: true,
    items: [
      list(({ app }) => join(app, 'state.json'), ['workspaces', 'mainCanvas', 'paneUsedAt', 'mainCanvasAutoHidden'], {
        isWhole: validState,
      }),
    ],
  },
  {
    id: 'prompts',
    label: 'Библиотека промптов',
    hint: 'Сохранённые заготовки промптов',
    items: [list(({ app }) => join(app, 'prompts.json'), [''])],
  },
  {
    id: 'stats',
    label: 'Достижения и статистика',
    hint: 'Счётчики, открытые ачивки',
    items: [file(({ app }) => join(app, 'stats.json'))],
  },
  {
    id: 'backgrounds',
    label: 'Фоны и звуки',
    hint: 'Картинки фона и импортированные звуки уведомлений',
    items: [dir(({ yelto }) => join(yelto, 'backgrounds'), MEDIA), dir(({ yelto }) => join(yelto, 'sounds'), MEDIA)],
  },
  {
    id: 'skills',
    label: 'Скиллы агентов',
    hint: '~/.claude/skills и ~/.agents/skills целиком',
    items: [dir(({ claude }) => join(claude, 'skills')), dir(({ agents }) => join(agents, 'skills'))],
  },
  {
    id: 'plugins',
    label: 'Плагины Claude Code',
    hint: 'Установленные плагины и их реестр',
    items: [
      dir(({ claude }) => join(claude, 'plugins'), PLUGINS),
      // Without these the program takes a plugin for switched off.
      {
        ...list(({ claude }) => join(claude, 'settings.json'), ['enabledPlugins', 'extraKnownMarketplaces'], {
          listsOnly: true,
        }),
        along: true,
      },
    ],
  },
  {
    id: 'claude-md',
    label: 'Глобальный CLAUDE.md',
    hint: 'Ваши личные правила для всех проектов',
    sensitive: true,
    items: [file(({ claude }) => join(claude, 'CLAUDE.md'))],
  },
  {
    id: 'claude-settings',
    label: 'Настройки Claude Code',
    hint: 'settings.json: разрешения, хуки, переменные',
    items: [file(({ claude }) => join(claude, 'settings.json'))],
  },
  {
    id: 'mcp',
    label: 'MCP-серверы',
    hint: 'Только список серверов из ~/.claude.json — без истории проектов',
    items: [
      list((_paths, id) => claudeJsonOf(id), ['mcpServers'], { listsOnly: true }),
      sealedList(({ yelto }) => join(yelto, 'secrets.bin'), ['values', 'owners']),
    ],
  },
  {
    id: 'codex-config',
    label: 'Настройки Codex',
    hint: 'config.toml: модель, доверенные папки, MCP',
    items: [file(({ codex }) => join(codex, 'config.toml'))],
  },
  {
    id: 'network',
    label: 'Прокси и аккаунты',
    hint: 'Туннели, сценарий защиты и свои аккаунты агентов (вход Codex в аккаунтах — заново)',
    sensitive: true,
    items: [
      list(({ yelto }) => join(yelto, 'network.json'), ['proxies', 'accounts'], {
        choices: { policy: 'сценарий защиты' },
      }),
      dir(({ yelto }) => join(yelto, 'accounts'), { skipTokens: true, kept: CONVERSATIONS }),
    ],
  },
  {
    id: 'browser',
    label: 'Браузер: пароли и профили',
    hint: 'Сохранённые входы встроенного браузера',
    sensitive: true,
    items: [
      sealedList(({ yelto }) => join(yelto, 'browser-credentials.json'), ['items', 'never'], { keyOf: loginKey }),
      list(({ yelto }) => join(yelto, 'browser-profiles.json'), ['profiles']),
      { kind: 'file', from: ({ yelto }) => join(yelto, 'browser.json'), sharedWithServer: true },
    ],
  },
]

const categoryOf = new Map(COPY_CATEGORIES.map((category) => [category.id, category]))

export const copyCategory = (id: string): CopyCategory | undefined => categoryOf.get(id)

export function categoryHasData(categoryId: string, profileId: string): boolean {
  const paths = pathsFor(profileId)
  return (categoryOf.get(categoryId)?.items ?? []).some((item) => {
    const path = item.from(paths, profileId)
    return !item.along && existsSync(path) && !isServerFile(item, path)
  })
}

export function isServerFile(item: CopyItem, path: string): boolean {
  if (item.kind !== 'file' || !item.sharedWithServer) return false
  try {
    return 'pid' in parseJsonObject(readFileSync(path, 'utf8'))
  } catch {
    return false
  }
}
