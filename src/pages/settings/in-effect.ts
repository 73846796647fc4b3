import type { AppSettings } from '#shared/settings'

type Setting = keyof AppSettings

/** The settings that something acts on. The others have no control: a switch that does nothing would lie. */
const working: ReadonlySet<Setting> = new Set<Setting>([
  'fontSize',
  'scrollback',
  'renderer',
  'shell',
  'linkTarget',
  'autoOpenAgentDocs',
  'autoShowAgentMedia',

  'claudeCmd',
  'claudeEffort',
  'codexCmd',
  'autoNameTerminal',
  'agentStatusHooks',
  'autoContinueOnNetError',
  'ptyDaemon',
  'paneSleepMin',
  'paneSleepVisible',

  'browserHomepage',
  'browserSearchUrl',
  'browserSavePasswords',
  'browserAllowDownloads',

  'soundOnFinish',
  'notifySystem',
  'notifyOnFinish',
  'notifyDnd',
  'notifyStickyUntilReply',

  'yeltEnabled',
  'yeltEngine',
  'yeltModel',
  'yeltEffort',
  'yeltMode',
  'yeltMaxTurns',
  'yeltAllowScreen',
  'yeltAllowDestructive',
  'yeltMaxPanes',
  'yeltWorkspacesRoot',
  'yeltVoiceReply',
  'yeltVoiceModel',
  'yeltVoiceName',

  'quickBarVoice',

  'returnScreen',
  'returnAfterMin',

  'limitsShow',

  'startOnDashboard',
  'scaleOnShrink',
  'telemetryOptIn',
])

export const works = (setting: Setting): boolean => working.has(setting)
