import type { AppSettings } from '#shared/programs/settings'

/** What one agent program is called, how it is got and started, and how far our integration with it goes. */
export interface HarnessCaps {
  /** Also the name of the program's file. */
  id: HarnessId
  label: string
  /** Where the label is too long; in files, menus and sentences about several programs. */
  short: string
  /** What the launch screen calls it, where that is not the label. */
  product?: string
  /** One or two characters in the place of a picture. */
  mark: string
  icon: 'claude' | 'codex' | 'opencode' | 'prompt'
  /** For a shell. What npm installs needs Node.js. */
  install: string
  /** The same for Windows, where it differs; empty where there is only the site. */
  installOnWindows?: string
  /** The vendor's own installer for macOS and Linux, for whoever has no Node.js. */
  installWithoutNode?: string
  /** Where to read how, if what installs it is missing too. */
  site?: string
  /** The user's own command for it. */
  setting?: 'claudeCmd' | 'codexCmd' | 'opencodeCmd'
  /** The program's panes are of a kind named like its id; other programs run in panes of kind "custom". */
  ownKind: boolean
  /** Offered wherever panes are added, not only on the launch screen. */
  inMenus: boolean
  /** Opens a pane of it, until the user chooses other keys. */
  hotkey?: string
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
  /** What is pasted while the program asks stands there until the user sends it. Others ignore it, and it is lost. */
  keepsPastes: boolean
  /** Its questions cut in on who types: they get the rest of his line, and his Enter. */
  cutsIn: boolean
  /** The application passes a chosen model to the program. */
  model: boolean
  /** Reasoning efforts that the program accepts, weakest first. */
  efforts: readonly string[]
  permissionModes: readonly string[]
  /** The program's subscription limits are watched. */
  limits: boolean
  /** The program's session files tell how many tokens it has used. */
  tokenUse: boolean
  /** A pane whose turn ended at a usage limit is offered another place to go on. */
  limitOffers: boolean
  /** The user may have several accounts of it. */
  accounts: boolean
  /** Each further account is a home folder with sessions of its own. */
  accountHomes: boolean
  /** The program answers a single question outside of panes and chats. */
  oneShot: boolean
  /** Chats can run it. */
  chats: boolean
  /** A conversation is handed over as a session to resume, or as a digest in the first prompt. */
  bridge: 'native' | 'digest'
}

/** A program that is started by its name, and of which we know nothing else. */
const PLAIN = {
  icon: 'prompt',
  ownKind: false,
  inMenus: false,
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
  keepsPastes: false,
  cutsIn: false,
  model: false,
  efforts: [],
  permissionModes: [],
  limits: false,
  tokenUse: false,
  limitOffers: false,
  accounts: false,
  accountHomes: false,
  oneShot: false,
  chats: false,
  bridge: 'digest',
} as const

const plain = <const Name extends string>(label: Name, mark: string, install: string) => ({
  ...PLAIN,
  label,
  short: label,
  mark,
  install,
})

/** Every agent program that the application can run, in the order in which they are offered. */
const PROGRAMS = {
  claude: {
    label: 'Claude Code',
    short: 'Claude',
    mark: 'C',
    icon: 'claude',
    install: 'npm i -g @anthropic-ai/claude-code',
    installWithoutNode: 'curl -fsSL https://claude.ai/install.sh | bash',
    setting: 'claudeCmd',
    ownKind: true,
    inMenus: true,
    hotkey: 'Ctrl+Alt+C',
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
    keepsPastes: true,
    cutsIn: false,
    model: true,
    efforts: ['low', 'medium', 'high', 'xhigh', 'max'],
    permissionModes: ['default', 'auto', 'dontAsk', 'acceptEdits', 'plan', 'bypassPermissions'],
    limits: true,
    tokenUse: true,
    limitOffers: true,
    accounts: true,
    accountHomes: false,
    oneShot: true,
    chats: true,
    bridge: 'native',
  },
  codex: {
    label: 'Codex',
    short: 'Codex',
    mark: 'X',
    icon: 'codex',
    install: 'npm i -g @openai/codex',
    setting: 'codexCmd',
    ownKind: true,
    inMenus: true,
    hotkey: 'Ctrl+Alt+X',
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
    keepsPastes: false,
    cutsIn: false,
    model: true,
    efforts: ['low', 'medium', 'high', 'xhigh', 'max', 'ultra'],
    permissionModes: ['default', 'acceptEdits', 'plan', 'bypassPermissions'],
    limits: true,
    tokenUse: true,
    limitOffers: true,
    accounts: true,
    accountHomes: true,
    oneShot: true,
    chats: true,
    bridge: 'native',
  },
  'cursor-agent': {
    ...plain('Cursor Agent', 'Cu', 'curl https://cursor.com/install -fsS | bash'),
    installOnWindows: '',
    site: 'https://cursor.com/cli',
  },
  gemini: plain('Gemini CLI', 'G', 'npm i -g @google/gemini-cli'),
  copilot: plain('GitHub Copilot', 'Co', 'npm i -g @github/copilot'),
  grok: { ...plain('Grok CLI', 'Gk', 'npm i -g @xai-official/grok'), product: 'Grok Build' },
  opencode: {
    label: 'OpenCode',
    short: 'OpenCode',
    mark: 'O',
    icon: 'opencode',
    // Panes run 2.x as well, chats don't.
    install: 'npm i -g opencode-ai@1',
    setting: 'opencodeCmd',
    ownKind: false,
    inMenus: true,
    hotkey: 'Ctrl+Alt+Y',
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
    keepsPastes: false,
    cutsIn: true,
    // The root command has no model flag: the model is chosen inside the program.
    model: false,
    efforts: [],
    permissionModes: ['bypassPermissions'],
    limits: false,
    tokenUse: false,
    limitOffers: true,
    accounts: false,
    accountHomes: false,
    oneShot: false,
    chats: true,
    bridge: 'native',
  },
  aider: {
    ...plain('Aider', 'Ai', 'python -m pip install aider-install && aider-install'),
    // Windows' own PowerShell doesn't know "&&".
    installOnWindows: 'python -m pip install aider-install; aider-install',
    site: 'https://aider.chat/docs/install.html',
  },
  amp: plain('Amp', 'A', 'npm i -g @sourcegraph/amp'),
  kimi: { ...plain('Kimi CLI', 'K', 'uv tool install kimi-cli'), site: 'https://www.kimi.com/code' },
  droid: {
    ...plain('Factory Droid', 'D', 'curl -fsSL https://app.factory.ai/cli | sh'),
    installOnWindows: 'powershell -c "irm https://app.factory.ai/cli/windows | iex"',
    site: 'https://docs.factory.ai/cli',
  },
  /** Whatever else runs in a pane of kind "custom". */
  generic: plain('Другой CLI', '', ''),
} as const satisfies Record<string, Omit<HarnessCaps, 'id'>>

type Programs = typeof PROGRAMS
export type HarnessId = keyof Programs

/** The programs whose rows have this value in a column, such as `ProgramWith<'limits'>`. */
export type ProgramWith<Column extends keyof HarnessCaps, Value = true> = {
  [Id in HarnessId]: Programs[Id] extends Readonly<Record<Column, Value>> ? Id : never
}[HarnessId]

export const HARNESS_IDS = Object.keys(PROGRAMS) as HarnessId[]

export const HARNESS_CAPS = Object.fromEntries(
  HARNESS_IDS.map((id) => [id, { id, ...PROGRAMS[id] }]),
) as unknown as Readonly<Record<HarnessId, HarnessCaps>>

/** Without "generic", which is no program. */
export const KNOWN_PROGRAMS = HARNESS_IDS.filter((id) => id !== 'generic')

/** The columns that say yes or no. */
type Ability = {
  [Column in keyof HarnessCaps]-?: HarnessCaps[Column] extends boolean ? Column : never
}[keyof HarnessCaps]

export const isHarnessId = (value: unknown): value is HarnessId =>
  typeof value === 'string' && Object.hasOwn(PROGRAMS, value)

export const programsWith = <Column extends Ability>(ability: Column): ProgramWith<Column>[] =>
  HARNESS_IDS.filter((id): id is ProgramWith<Column> => PROGRAMS[id][ability])

export const programCan = <Column extends Ability>(id: unknown, ability: Column): id is ProgramWith<Column> =>
  isHarnessId(id) && PROGRAMS[id][ability]

/** For a choice between the programs with an ability, by their labels or their short names. */
export const programOptions = <Column extends Ability>(ability: Column, name: 'label' | 'short' = 'label') =>
  programsWith(ability).map((value) => ({ value, label: HARNESS_CAPS[value][name] }))

/** Whether the program's turns end with a report, not only with silence. */
export const reportsTurns = (id: HarnessId | undefined): boolean =>
  id !== undefined && HARNESS_CAPS[id].completion === 'native'

/** The row of a harness; the "generic" row for an id without one. */
export const harnessCaps = (id: string): HarnessCaps => HARNESS_CAPS[isHarnessId(id) ? id : 'generic']

export const harnessLabel = (id: string | undefined): string => (id ? harnessCaps(id).label : 'Терминал')

/**
 * The rights with which another program goes on in a pane or a chat: only what can be chosen for it too, and never all of them.
 * The user has given those to the one that he had there.
 */
export const modeForOther = (mode: string | undefined, program: HarnessId | undefined): string | undefined =>
  program && mode !== 'bypassPermissions' && HARNESS_CAPS[program].permissionModes.includes(mode ?? '')
    ? mode
    : undefined

/** What starts the program: the user's own command, or its name. */
export function programCommand(id: HarnessId, settings: Partial<AppSettings>): string {
  const { setting } = HARNESS_CAPS[id]
  return (setting && settings[setting]) || id
}
