import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { platform } from '#shared/platform'
import { claudeJsonOf, type ProfilePaths, pathsFor } from './data-roots.ts'
import { parseJsonObject } from './json-object.ts'

/** The same function gives the item's place in the source and in the target profile. */
type Place = (paths: ProfilePaths, id: string) => string

export type CopyItem = { from: Place } & (
  | {
      kind: 'file'
      /** holds values sealed with the system's keychain */
      sealed?: true
      /** a running profile keeps its server's port and token under the same name: that is not user data */
      sharedWithServer?: true
    }
  | { kind: 'dir'; skipTokens?: true }
  | { kind: 'json-keys'; keys: readonly string[] }
)

export interface CopyCategory {
  id: string
  label: string
  hint: string
  sensitive?: true
  items: readonly CopyItem[]
}

const file = (from: Place): CopyItem => ({ kind: 'file', from })
const sealedFile = (from: Place): CopyItem => ({ kind: 'file', from, sealed: true })
const dir = (from: Place): CopyItem => ({ kind: 'dir', from })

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
    items: [file(({ app }) => join(app, 'state.json'))],
  },
  {
    id: 'prompts',
    label: 'Библиотека промптов',
    hint: 'Сохранённые заготовки промптов',
    items: [file(({ app }) => join(app, 'prompts.json'))],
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
    items: [dir(({ yelto }) => join(yelto, 'backgrounds')), dir(({ yelto }) => join(yelto, 'sounds'))],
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
    items: [dir(({ claude }) => join(claude, 'plugins'))],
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
      { kind: 'json-keys', from: (_paths, id) => claudeJsonOf(id), keys: ['mcpServers'] },
      sealedFile(({ yelto }) => join(yelto, 'secrets.bin')),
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
      sealedFile(({ yelto }) => join(yelto, 'network.json')),
      { kind: 'dir', from: ({ yelto }) => join(yelto, 'accounts'), skipTokens: true },
    ],
  },
  {
    id: 'browser',
    label: 'Браузер: пароли и профили',
    hint: 'Сохранённые входы встроенного браузера',
    sensitive: true,
    items: [
      sealedFile(({ yelto }) => join(yelto, 'browser-credentials.json')),
      file(({ yelto }) => join(yelto, 'browser-profiles.json')),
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
    return existsSync(path) && !isServerFile(item, path)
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

/** Windows ties sealed values to the profile that sealed them: a copy could not be opened. */
export function sealedForOtherProfile(path: string, isWindows = platform.isWindows): boolean {
  if (!isWindows || !existsSync(path)) return false
  try {
    return parseJsonObject(readFileSync(path, 'utf8')).encrypted !== false
  } catch {
    return true
  }
}
