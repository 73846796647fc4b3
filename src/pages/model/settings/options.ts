import type { Option } from '#pages/kit/ui'
import { DEFAULT_SEARCH_URL } from '#shared/browser'
import type { AppSettings } from '#shared/programs/settings'

/** Claude Code's own `model`; the empty value removes the key from its settings file, here and in the next three. */
export const MODEL_OPTIONS: readonly Option[] = [
  { value: '', label: 'По умолчанию (как в аккаунте)' },
  { value: 'opus', label: 'Opus' },
  { value: 'opus[1m]', label: 'Opus · контекст 1M' },
  { value: 'sonnet', label: 'Sonnet' },
  { value: 'sonnet[1m]', label: 'Sonnet · контекст 1M' },
  { value: 'haiku', label: 'Haiku' },
]

/** Claude Code's `permissions.defaultMode`. */
export const PERMISSION_OPTIONS: readonly Option[] = [
  { value: '', label: '(не задано)' },
  { value: 'default', label: 'default (manual) — спрашивать каждый раз' },
  { value: 'auto', label: 'auto — сам решает, о чём спросить' },
  { value: 'dontAsk', label: 'dontAsk — не спрашивать, не разрешённое заранее отклонять' },
  { value: 'acceptEdits', label: 'acceptEdits — править и удалять файлы без вопросов' },
  { value: 'plan', label: 'plan — только планировать, без действий' },
  { value: 'bypassPermissions', label: 'bypassPermissions — без подтверждений' },
]

/** Claude Code's `effortLevel`. */
export const EFFORT_OPTIONS: readonly Option<AppSettings['claudeEffort']>[] = [
  { value: '', label: 'По умолчанию' },
  { value: 'low', label: 'low — быстро, поверхностно' },
  { value: 'medium', label: 'medium' },
  { value: 'high', label: 'high — глубже рассуждает' },
  { value: 'xhigh', label: 'xhigh — максимум рассуждений' },
]

/** Colours of Claude Code's own interface in the terminal. */
export const THEME_OPTIONS: readonly Option[] = [
  { value: '', label: '(не задано)' },
  { value: 'dark', label: 'Тёмная' },
  { value: 'light', label: 'Светлая' },
  { value: 'dark-daltonized', label: 'Тёмная (дальтонизм)' },
  { value: 'light-daltonized', label: 'Светлая (дальтонизм)' },
  { value: 'dark-ansi', label: 'Тёмная ANSI' },
  { value: 'light-ansi', label: 'Светлая ANSI' },
]

/** `claudeEffort`: passed to Claude Code at its start. */
export const LAUNCH_EFFORT_OPTIONS: readonly Option<AppSettings['claudeEffort']>[] = [
  { value: '', label: 'По умолчанию (как в конфиге claude)' },
  ...EFFORT_OPTIONS.slice(1),
  { value: 'max', label: 'max — предельные усилия' },
]

/** `browserSearchUrl`: "%s" stands for the query. */
export const SEARCH_OPTIONS: readonly Option[] = [
  { value: DEFAULT_SEARCH_URL, label: 'DuckDuckGo (без логина и капчи)' },
  { value: 'https://www.google.com/search?q=%s', label: 'Google' },
  { value: 'https://yandex.ru/search/?text=%s', label: 'Яндекс' },
  { value: 'https://www.bing.com/search?q=%s', label: 'Bing' },
]

/** `linkTarget` */
export const LINK_TARGET_OPTIONS: readonly Option<AppSettings['linkTarget']>[] = [
  { value: 'internal', label: 'Во встроенном браузере (рядом с терминалом)' },
  { value: 'external', label: 'В системном браузере по умолчанию' },
]

/** `agentsDefaultAccess` */
export const AGENT_ACCESS_OPTIONS: readonly Option<AppSettings['agentsDefaultAccess']>[] = [
  { value: 'read', label: 'Чтение — смотреть файлы, ничего не менять' },
  { value: 'edits', label: 'Правки — менять и удалять файлы в своих папках, о командах спрашивать' },
  { value: 'full', label: 'Полный — файлы и команды без вопросов' },
]
