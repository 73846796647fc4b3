import { isRecord, isText } from '#shared/base'
import { DEFAULT_HOMEPAGE, DEFAULT_SEARCH_URL } from '#shared/browser'
import { asSessionBridge, type SessionBridgeSettings } from './session-bridge.ts'
import { asChoice, asCountMap, asFlag, asHotkeyMap, asKeyList, asString, clampInt, clampNum } from './values.ts'
import { normalizeVoiceTerms } from './voice-terms.ts'

type RawSettings = Record<string, unknown>

const EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type Effort = (typeof EFFORTS)[number]
/** What an agent program may be started with; the empty text lets the program choose. */
const EFFORT_VALUES: readonly (Effort | '')[] = ['', ...EFFORTS]
const asEffort = (value: unknown): Effort | '' => asChoice(value, EFFORT_VALUES, '')

const flag = (fallback: boolean) => (value: unknown) => asFlag(value, fallback)
const whole = (min: number, max: number, fallback: number) => (value: unknown) => clampInt(value, min, max, fallback)
const number = (min: number, max: number, fallback: number) => (value: unknown) => clampNum(value, min, max, fallback)
const text = (fallback: string) => (value: unknown) => asString(value, fallback)
const trimmedText = (fallback: string) => (value: unknown) => asString(value, fallback).trim()
const optionalText = (value: unknown) => asString(value, '') || undefined
const choice =
  <const T extends string>(choices: readonly T[], fallback: NoInfer<T>) =>
  (value: unknown) =>
    asChoice(value, choices, fallback)

// A page has no `process`, and Node 20 has no `navigator`.
const host: { process?: { platform: string }; navigator?: { platform: string } } = globalThis
const onMac = /darwin|mac/i.test((host.process ?? host.navigator)?.platform ?? '')
const SHOT_HOTKEY = onMac ? 'Alt+Shift+4' : 'CommandOrControl+Shift+4'

const PANE_SLEEP_MIN = 5

/**
 * Two former defaults lived in the file as ordinary values; they move once to the present one,
 * and what the user chose stays.
 */
function paneSleepMin(value: unknown, raw: RawSettings): number {
  const formerDefault = value === 10 || (value === 30 && raw.paneSleepV2 !== true)
  if (raw.paneSleepV3 !== true && formerDefault) return PANE_SLEEP_MIN
  return clampInt(value, 0, 1440, PANE_SLEEP_MIN)
}

/**
 * Every setting with its rule: any stored or sent value in, a valid one out, the default for no value.
 * The order is that of the keys in the file.
 */
const RULES = {
  /** The shell of terminal panes; absent: the system's own. */
  shell: optionalText,
  claudeCmd: text('claude'),
  codexCmd: text('codex'),
  opencodeCmd: text('opencode'),
  /** The port that the local control service tries first. */
  controlPort: whole(1, 65535, 51789),
  /** The empty text: no screenshot hotkey. */
  shotHotkey: (value: unknown) => (isText(value) ? value : SHOT_HOTKEY),
  themeId: text('default'),
  fontSize: whole(8, 32, 13),
  /** Lines a terminal keeps; 0: no limit. */
  scrollback: (value: unknown) => (value === 0 ? 0 : clampInt(value, 200, 50000, 2000)),
  renderer: choice(['webgl', 'canvas', 'dom'], 'webgl'),
  telemetryOptIn: flag(false),
  onboarded: flag(false),
  startOnDashboard: flag(true),
  /** A window smaller than its reference size shows its page reduced. */
  scaleOnShrink: flag(true),
  sidebarWidth: whole(56, 600, 232),
  headerHeight: whole(30, 160, 58),
  uiMode: choice(['code', 'agent', 'chat'], 'code'),
  claudeEffort: asEffort,
  autoNameTerminal: flag(true),
  /** Terminals run in the daemon that outlives the window. */
  ptyDaemon: flag(true),
  /** Minutes of rest after which an idle agent pane sleeps; 0: never. */
  paneSleepMin,
  paneSleepV2: (): true => true,
  paneSleepV3: (): true => true,
  /** Panes on screen may sleep too. */
  paneSleepVisible: flag(true),
  agentStatusHooks: flag(true),
  autoContinueOnNetError: flag(true),
  limitFallbackMode: choice(['ask', 'auto', 'off'], 'ask'),
  /** A limit that resets within so many minutes is waited for. */
  limitWaitThresholdMin: whole(0, 600, 20),
  limitAutoResume: flag(true),
  soundOnFinish: flag(false),
  soundId: text('ding'),
  soundVolume: (value: unknown) => clampNum(typeof value === 'number' ? value : undefined, 0, 1, 0.6),
  backgroundId: text('none'),
  backgroundDim: number(0, 0.9, 0.55),
  backgroundBlur: number(0, 24, 0),
  paneOpacity: number(0.6, 1, 1),

  voiceVocabulary: normalizeVoiceTerms,
  voiceVocabularyEnabled: flag(true),
  voiceProjectContext: flag(true),
  voiceReviewBeforeSend: flag(true),
  voiceLearnCorrections: flag(true),
  /** Russian speech with English names; `voiceLang` counts only without it. */
  voiceMixedLanguage: flag(true),
  /** Absent: the system's microphone. */
  voiceDeviceId: optionalText,
  voiceLang: choice(['ru', 'auto'], 'ru'),
  voiceRecognition: choice(['local', 'cloud'], 'local'),
  voiceWhisperModel: choice(['tiny', 'base', 'small'], 'base'),
  voiceSmartFormat: flag(true),
  voiceEconomyMode: flag(false),
  voiceVadLevel: whole(1, 5, 3),
  /** Speech goes to the own agent as a command instead of into the active pane. */
  voiceCommandMode: flag(false),

  yeltEnabled: (value: unknown, raw: RawSettings) => asFlag(value, asFlag(raw.commanderBrainEnabled, true)),
  yeltEngine: choice(['claude', 'codex'], 'claude'),
  yeltModel: (value: unknown, raw: RawSettings) => [value, raw.commanderModel].find(isText)?.trim() ?? '',
  yeltEffort: choice(EFFORTS, 'medium'),
  yeltAllowScreen: flag(true),
  yeltMaxPanes: whole(1, 64, 12),
  yeltMode: choice(['auto', 'plan', 'agent'], 'auto'),
  yeltAllowDestructive: flag(false),
  yeltMaxTurns: whole(4, 400, 60),
  yeltVoiceReply: flag(true),
  /** A secret: the settings file never holds it in the clear. */
  yeltVoiceKey: trimmedText(''),
  yeltVoiceModel: trimmedText('gemini-3.1-flash-tts-preview'),
  yeltVoiceName: trimmedText('Kore'),
  /** Where folders of new workspaces are made; empty: the built-in place. */
  yeltWorkspacesRoot: trimmedText(''),

  notifyDnd: flag(false),
  notifyOnFinish: flag(false),
  notifyStickyUntilReply: flag(false),
  notifyWidth: whole(320, 900, 400),
  notifyTextHeight: whole(80, 700, 240),
  returnScreen: flag(true),
  returnAfterMin: whole(1, 240, 3),
  linkTarget: choice(['external', 'internal'], 'external'),
  autoOpenAgentDocs: flag(false),
  autoShowAgentMedia: flag(true),

  browserHomepage: text(DEFAULT_HOMEPAGE),
  browserSearchUrl: (value: unknown) => (isText(value) && value.includes('%s') ? value : DEFAULT_SEARCH_URL),
  browserAllowDownloads: flag(false),
  browserMcp: flag(true),
  hostingMcp: flag(true),
  phoneMcp: flag(true),
  community: flag(true),
  codexHooks: flag(false),
  browserAutoReveal: flag(true),
  browserSavePasswords: flag(true),
  browserAgentLogin: flag(true),

  quickBarMode: choice(['manual', 'auto'], 'manual'),
  /** An empty list is a choice: only the menu shows. */
  quickBarItems: (value: unknown) => (Array.isArray(value) ? asKeyList(value) : ['command']),
  quickBarAutoCount: whole(1, 8, 4),
  quickBarCounts: asCountMap,
  quickBarVoice: flag(true),
  hotkeysEnabled: flag(true),
  /** Combination per action id; an empty text unbinds the action. */
  hotkeys: asHotkeyMap,
  pushToTalkMode: choice(['hold', 'toggle'], 'hold'),

  limitsShow: flag(true),
  limitsHidden: asKeyList,
  sessionBridge: (value: unknown) => asSessionBridge(value),
  agentsDefaultAccess: choice(['read', 'edits', 'full'], 'edits'),
  agentsWriteSkills: flag(true),
  notifySystem: flag(false),
  notifyNeedsYou: flag(true),
  notifyDone: flag(true),
  notifyErrors: flag(true),
  chatCodexTransport: choice(['auto', 'app-server', 'exec'], 'auto'),
  /** Minutes after which an idle chat's process ends; 0: never. */
  chatIdleEvictMin: whole(0, 1440, 10),
  chatMaxConcurrent: whole(1, 64, 8),
  chatBare: flag(false),
  routinesEnabled: flag(true),
  filesShowHidden: flag(false),
  filesWordWrap: flag(false),
  yeltAllowFiles: flag(true),
}

type Rules = typeof RULES
type OptionalKey = 'shell' | 'voiceDeviceId'

export type AppSettings = { [K in Exclude<keyof Rules, OptionalKey>]: ReturnType<Rules[K]> } & {
  [K in OptionalKey]?: string
}

export const SETTINGS_KEYS = Object.keys(RULES) as (keyof AppSettings)[]

/** Any value in, a complete fresh record out. */
export function normalizeSettings(value?: unknown): AppSettings {
  const raw = isRecord(value) ? value : {}
  const values = Object.entries<(value: unknown, raw: RawSettings) => unknown>(RULES)
    .map(([key, rule]) => [key, rule(raw[key], raw)] as const)
    .filter(([, value]) => value !== undefined)
  return Object.fromEntries(values) as AppSettings
}

/** What holds until the settings file has been read. Nothing changes it in place. */
export const defaults: AppSettings = normalizeSettings()

export const sessionBridgeOf = (settings: Pick<AppSettings, 'sessionBridge'>): SessionBridgeSettings =>
  asSessionBridge(settings.sessionBridge)
