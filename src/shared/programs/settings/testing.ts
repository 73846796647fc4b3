import type { AppSettings } from './settings.ts'

type Place = 'application' | 'page' | 'nowhere'

/**
 * Where tests see each setting at work: in the main process (`main/app/start/settings.test.ts`) or in a page
 * (`pages/app/root/settings-effects.test.tsx`). Their tables need a row for each of theirs, so that none is offered that does
 * nothing. What is seen nowhere only stays in the file.
 */
export const SEEN_IN = {
  shell: 'application',
  claudeCmd: 'application',
  codexCmd: 'application',
  opencodeCmd: 'application',
  controlPort: 'application',
  shotHotkey: 'application',
  themeId: 'page',
  fontSize: 'page',
  scrollback: 'application',
  renderer: 'page',
  telemetryOptIn: 'application',
  onboarded: 'page',
  startOnDashboard: 'page',
  scaleOnShrink: 'application',
  sidebarWidth: 'page',
  headerHeight: 'nowhere',
  uiMode: 'page',
  claudeEffort: 'application',
  autoNameTerminal: 'application',
  ptyDaemon: 'application',
  paneSleepMin: 'application',
  paneSleepV2: 'nowhere',
  paneSleepV3: 'nowhere',
  paneSleepVisible: 'application',
  agentStatusHooks: 'application',
  autoContinueOnNetError: 'application',
  limitFallbackMode: 'application',
  limitWaitThresholdMin: 'application',
  limitAutoResume: 'application',
  soundOnFinish: 'application',
  soundId: 'application',
  soundVolume: 'application',
  backgroundId: 'page',
  backgroundDim: 'page',
  backgroundBlur: 'page',
  paneOpacity: 'page',
  voiceVocabulary: 'application',
  voiceVocabularyEnabled: 'application',
  voiceProjectContext: 'application',
  voiceReviewBeforeSend: 'page',
  voiceLearnCorrections: 'page',
  voiceMixedLanguage: 'application',
  voiceDeviceId: 'page',
  voiceLang: 'application',
  voiceRecognition: 'application',
  voiceWhisperModel: 'application',
  voiceSmartFormat: 'application',
  voiceEconomyMode: 'application',
  voiceVadLevel: 'page',
  voiceCommandMode: 'page',
  yeltEnabled: 'application',
  yeltEngine: 'application',
  yeltModel: 'application',
  yeltEffort: 'application',
  yeltAllowScreen: 'application',
  yeltMaxPanes: 'application',
  yeltMode: 'application',
  yeltAllowDestructive: 'application',
  yeltMaxTurns: 'application',
  yeltVoiceReply: 'application',
  yeltVoiceKey: 'application',
  yeltVoiceModel: 'application',
  yeltVoiceName: 'application',
  yeltWorkspacesRoot: 'application',
  notifyDnd: 'application',
  notifyOnFinish: 'application',
  notifyStickyUntilReply: 'application',
  notifyWidth: 'page',
  notifyTextHeight: 'page',
  returnScreen: 'page',
  returnAfterMin: 'page',
  linkTarget: 'page',
  autoOpenAgentDocs: 'page',
  autoShowAgentMedia: 'page',
  browserHomepage: 'application',
  browserSearchUrl: 'application',
  browserAllowDownloads: 'application',
  browserMcp: 'application',
  hostingMcp: 'application',
  phoneMcp: 'application',
  community: 'application',
  codexHooks: 'application',
  browserAutoReveal: 'application',
  browserSavePasswords: 'application',
  browserAgentLogin: 'application',
  quickBarMode: 'page',
  quickBarItems: 'page',
  quickBarAutoCount: 'page',
  quickBarCounts: 'page',
  quickBarVoice: 'page',
  hotkeysEnabled: 'page',
  hotkeys: 'page',
  pushToTalkMode: 'page',
  limitsShow: 'page',
  limitsHidden: 'page',
  sessionBridge: 'application',
  agentsDefaultAccess: 'application',
  agentsWriteSkills: 'application',
  notifySystem: 'application',
  notifyNeedsYou: 'nowhere',
  notifyDone: 'application',
  notifyErrors: 'nowhere',
  chatCodexTransport: 'nowhere',
  chatIdleEvictMin: 'application',
  chatMaxConcurrent: 'application',
  chatBare: 'application',
  routinesEnabled: 'application',
  filesShowHidden: 'application',
  filesWordWrap: 'nowhere',
  yeltAllowFiles: 'application',
} as const satisfies Record<keyof AppSettings, Place>

/** One setting's change, and what it does where the user meets it. */
export interface Effect {
  change: Partial<AppSettings>
  /** Other settings, without which it would not show. */
  given?: Partial<AppSettings>
  look(): unknown
  seen: unknown
  /** Its text promises no more. */
  onlyAtStart?: true
}

/** A row for each setting that is seen there; several for one whose values do different things. */
export type EffectsIn<Where extends Place> = {
  [Key in keyof typeof SEEN_IN as (typeof SEEN_IN)[Key] extends Where ? Key : never]: Effect | Effect[]
}
