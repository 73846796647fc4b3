import { type AppSettings, defaults } from '#shared/settings'

/** A stored value and how a choice list names it. A stored value without a row is shown as it is and kept. */
export interface Option<T extends string = string> {
  v: T
  label: string
}

/** Claude Code's own `model`; the empty value removes the key from its settings file, here and in the next three. */
export const MODEL_OPTIONS: readonly Option[] = [
  { v: '', label: 'По умолчанию (как в аккаунте)' },
  { v: 'default', label: 'default' },
  { v: 'opus', label: 'Opus' },
  { v: 'opus[1m]', label: 'Opus · контекст 1M' },
  { v: 'sonnet', label: 'Sonnet' },
  { v: 'sonnet[1m]', label: 'Sonnet · контекст 1M' },
  { v: 'haiku', label: 'Haiku' },
]

/** Claude Code's `permissions.defaultMode`. */
export const PERMISSION_OPTIONS: readonly Option[] = [
  { v: '', label: '(не задано)' },
  { v: 'default', label: 'default (manual) — спрашивать каждый раз' },
  { v: 'auto', label: 'auto — режим CLI по умолчанию' },
  { v: 'dontAsk', label: 'dontAsk — не спрашивать, запрещённое отклонять' },
  { v: 'acceptEdits', label: 'acceptEdits — авто-правки файлов' },
  { v: 'plan', label: 'plan — только планировать, без действий' },
  { v: 'bypassPermissions', label: 'bypassPermissions — без подтверждений' },
]

/** Claude Code's `effortLevel`. */
export const EFFORT_OPTIONS: readonly Option<AppSettings['claudeEffort']>[] = [
  { v: '', label: 'По умолчанию' },
  { v: 'low', label: 'low — быстро, поверхностно' },
  { v: 'medium', label: 'medium' },
  { v: 'high', label: 'high — глубже рассуждает' },
  { v: 'xhigh', label: 'xhigh — максимум рассуждений' },
]

/** Colours of Claude Code's own interface in the terminal. */
export const THEME_OPTIONS: readonly Option[] = [
  { v: '', label: '(не задано)' },
  { v: 'dark', label: 'Тёмная' },
  { v: 'light', label: 'Светлая' },
  { v: 'dark-daltonized', label: 'Тёмная (дальтонизм)' },
  { v: 'light-daltonized', label: 'Светлая (дальтонизм)' },
  { v: 'dark-ansi', label: 'Тёмная ANSI' },
  { v: 'light-ansi', label: 'Светлая ANSI' },
]

/** `claudeEffort`: passed to Claude Code at its start. */
export const LAUNCH_EFFORT_OPTIONS: readonly Option<AppSettings['claudeEffort']>[] = [
  { v: '', label: 'По умолчанию (как в конфиге claude)' },
  ...EFFORT_OPTIONS.slice(1),
  { v: 'max', label: 'max — предельные усилия' },
]

/** `linkTarget` */
export const LINK_TARGET_OPTIONS: readonly Option<AppSettings['linkTarget']>[] = [
  { v: 'internal', label: 'Во встроенном браузере (рядом с терминалом)' },
  { v: 'external', label: 'В системном браузере по умолчанию' },
]

/** `agentsDefaultAccess` */
export const AGENT_ACCESS_OPTIONS: readonly Option<AppSettings['agentsDefaultAccess']>[] = [
  { v: 'read', label: 'Чтение — смотреть файлы, ничего не менять' },
  { v: 'edits', label: 'Правки — менять файлы в своих папках, команды — спрашивать' },
  { v: 'full', label: 'Полный — файлы и команды без вопросов' },
]

/** `yeltEngine` */
export const YELT_ENGINE_OPTIONS: readonly Option<AppSettings['yeltEngine']>[] = [
  { v: 'claude', label: 'Claude Code — команда `claude`' },
  { v: 'codex', label: 'Codex — команда `codex`' },
]

/** `yeltEffort` */
export const YELT_EFFORT_OPTIONS: readonly Option<AppSettings['yeltEffort']>[] = [
  { v: 'low', label: 'low — быстрее всего' },
  { v: 'medium', label: 'medium — по умолчанию' },
  { v: 'high', label: 'high' },
  { v: 'xhigh', label: 'xhigh' },
  { v: 'max', label: 'max — дольше всего' },
]

/** `yeltMode` */
export const YELT_MODE_OPTIONS: readonly Option<AppSettings['yeltMode']>[] = [
  { v: 'auto', label: 'Авто — простое планом, сложное агентом' },
  { v: 'plan', label: 'Только план — один ход, показать и выполнить' },
  { v: 'agent', label: 'Только агент — многошаговая работа' },
]

/** `browserSearchUrl`: "%s" stands for the query. */
export const SEARCH_OPTIONS: readonly Option[] = [
  { v: 'https://duckduckgo.com/?q=%s', label: 'DuckDuckGo (без логина и капчи)' },
  { v: 'https://www.google.com/search?q=%s', label: 'Google' },
  { v: 'https://yandex.ru/search/?text=%s', label: 'Яндекс' },
  { v: 'https://www.bing.com/search?q=%s', label: 'Bing' },
]

interface SpeechOption {
  value: string
  label: string
}

/** `yeltVoiceName` */
export const GEMINI_VOICES: readonly SpeechOption[] = [
  { value: 'Kore', label: 'Kore — спокойный, ровный' },
  { value: 'Puck', label: 'Puck — живой, быстрый' },
  { value: 'Charon', label: 'Charon — низкий' },
  { value: 'Fenrir', label: 'Fenrir — напористый' },
  { value: 'Aoede', label: 'Aoede — мягкий' },
  { value: 'Zephyr', label: 'Zephyr — светлый' },
]

/** Known values of `yeltVoiceModel`, which is free text: models change more often than the application. */
export const TTS_MODELS: readonly SpeechOption[] = [
  { value: 'gemini-3.1-flash-tts-preview', label: 'Gemini 3.1 Flash TTS (preview)' },
  { value: 'gemini-2.5-flash-preview-tts', label: 'Gemini 2.5 Flash TTS' },
  { value: 'gemini-2.5-pro-preview-tts', label: 'Gemini 2.5 Pro TTS' },
]

export const DEFAULT_TTS_VOICE = defaults.yeltVoiceName
export const DEFAULT_TTS_MODEL = defaults.yeltVoiceModel

/** Names of speech recognisers; any other is "облако". */
export const PROVIDER_LABEL: ReadonlyMap<string, string> = new Map([
  ['whisper', 'Whisper (локально)'],
  ['deepgram', 'Deepgram'],
  ['soniox', 'Soniox'],
  ['groq', 'Groq (эконом)'],
])

export const MIC_DENIED_HINT =
  'Разрешите доступ к микрофону: Системные настройки → Конфиденциальность и безопасность → Микрофон'
