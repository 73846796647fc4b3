export const HARNESS_IDS = [
  'claude',
  'codex',
  'opencode',
  'gemini',
  'cursor-agent',
  'copilot',
  'grok',
  'aider',
  'amp',
  'kimi',
  'droid',
  'generic',
] as const

export type HarnessId = (typeof HARNESS_IDS)[number]

export const isHarnessId = (value: unknown): value is HarnessId => (HARNESS_IDS as readonly unknown[]).includes(value)

/** What one agent program can do in a pane, and how far our integration with it goes. */
export interface HarnessCaps {
  id: HarnessId
  label: string
  /** Program versions against which the integration was checked. */
  verifiedAgainst: readonly string[]
  /** Where the pane's status comes from. */
  status: 'hooks' | 'screen' | 'plugin' | 'heuristic'
  /** The state in which the program waits for the human is recognised. */
  waiting: boolean
  /** The end of a turn is reported by the program, or inferred when its output falls quiet. */
  completion: 'native' | 'heuristic'
  /** The native session id is chosen by us before the launch, learned from the program, or not tracked. */
  resume: 'pinned' | 'adopted' | 'none'
  /** A turn cut off by a restart of the application is continued afterwards. */
  turnResume: boolean
  /** A turn that failed on a network error is continued automatically. */
  netRetry: boolean
  browserMcp: boolean
  /** Skill switches per workspace and pane apply to the program. */
  skillsReach: boolean
  autoTitle: boolean
  /** The program's input line is recognised on screen. */
  inputLine: boolean
  /** The application passes a chosen model to the program. */
  model: boolean
  /** Reasoning efforts that the program accepts, weakest first. */
  efforts: readonly string[]
  permissionModes: readonly string[]
  /** The program's subscription limits are watched. */
  limits: boolean
  /** A conversation is handed over as a session to resume, or as a digest in the first prompt. */
  bridge: 'native' | 'digest'
}

const NONE: Omit<HarnessCaps, 'id' | 'label'> = {
  verifiedAgainst: [],
  status: 'heuristic',
  waiting: false,
  completion: 'heuristic',
  resume: 'none',
  turnResume: false,
  netRetry: false,
  browserMcp: false,
  skillsReach: false,
  autoTitle: false,
  inputLine: false,
  model: false,
  efforts: [],
  permissionModes: [],
  limits: false,
  bridge: 'digest',
}

const plain = (id: HarnessId, label: string): HarnessCaps => ({ id, label, ...NONE })

export const HARNESS_CAPS: Readonly<Record<HarnessId, HarnessCaps>> = {
  claude: {
    id: 'claude',
    label: 'Claude Code',
    verifiedAgainst: ['2.1.302'],
    status: 'hooks',
    waiting: true,
    completion: 'native',
    resume: 'pinned',
    turnResume: true,
    netRetry: true,
    browserMcp: true,
    skillsReach: true,
    autoTitle: true,
    inputLine: true,
    model: true,
    efforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    permissionModes: ['default', 'auto', 'dontAsk', 'acceptEdits', 'plan', 'bypassPermissions'],
    limits: true,
    bridge: 'native',
  },
  codex: {
    id: 'codex',
    label: 'Codex',
    verifiedAgainst: ['0.162.1'],
    status: 'screen',
    waiting: true,
    completion: 'native',
    resume: 'adopted',
    turnResume: true,
    netRetry: true,
    browserMcp: true,
    skillsReach: true,
    autoTitle: true,
    inputLine: true,
    model: true,
    efforts: ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    permissionModes: ['default', 'acceptEdits', 'plan', 'bypassPermissions'],
    limits: true,
    bridge: 'native',
  },
  opencode: {
    id: 'opencode',
    label: 'OpenCode',
    verifiedAgainst: ['2.0.29'],
    status: 'plugin',
    waiting: true,
    completion: 'native',
    resume: 'pinned',
    turnResume: true,
    netRetry: true,
    browserMcp: true,
    // The program reads the user's whole skill folders itself, so switches of single skills cannot reach it.
    skillsReach: false,
    autoTitle: true,
    inputLine: true,
    // Its root command has no model flag: the model is chosen inside the program.
    model: false,
    efforts: [],
    permissionModes: ['bypassPermissions'],
    limits: false,
    bridge: 'native',
  },
  gemini: plain('gemini', 'Gemini CLI'),
  'cursor-agent': plain('cursor-agent', 'Cursor Agent'),
  copilot: plain('copilot', 'GitHub Copilot'),
  grok: plain('grok', 'Grok CLI'),
  aider: plain('aider', 'Aider'),
  amp: plain('amp', 'Amp'),
  kimi: plain('kimi', 'Kimi CLI'),
  droid: plain('droid', 'Factory Droid'),
  generic: plain('generic', 'Другой CLI'),
}

/** The row of a harness; the "generic" row for an id without one. */
export const harnessCaps = (id: string): HarnessCaps => HARNESS_CAPS[isHarnessId(id) ? id : 'generic']

export const harnessLabel = (id: string | undefined): string => (id ? harnessCaps(id).label : 'Терминал')
