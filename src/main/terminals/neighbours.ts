import type { SpawnOptions } from './backend.ts'

type Env = Record<string, string>

/** The network's plan for one launch. */
export interface LaunchPlan {
  env: Env
  settingsEnv: Env
  /** replaces the configured Claude Code command; set by the terminal pool */
  claudeCommand?: string
  model?: string
  /** shown in the pane before the program starts */
  note?: string
  /** why the program must not start */
  block?: string
}

/** What extensions add to one launch. */
export interface ExtensionLaunch {
  env: Env
  settingsEnv: Env
  mcpConfig?: string
  configOverrides: string[]
  model?: string
  /** why the program must not start */
  block?: string
}

/** What was found of a Claude Code session on the disk. */
export interface LocatedSession {
  transcript: boolean
  path?: string
  /** the session left other files */
  traces: boolean
}

/** Types into the pane and reads what it printed. */
export interface PaneLine {
  sendText(text: string, enter: boolean): boolean
  readBuffer(): string
}

/**
 * What terminal panes ask of other subsystems. A group that isn't given is taken from `passThrough`, with which
 * panes run as plain terminals.
 */
export interface PaneNeighbours {
  app: {
    /** From the first quit request on: panes then end because the application does. */
    quitting(): boolean
    /** An anonymous usage event, sent only with the user's consent. */
    trackFunnel(event: string): void
  }
  harness: {
    /** A pane starts: binds it to its agent program. */
    attach(options: SpawnOptions): void
    /** The human typed into the pane. */
    input(paneId: string, data: string): void
    /** The screen shows a question of an agent program instead of its input line. */
    blockingDialog(screen: string): boolean
    /** Null when the rows show no input box of Claude Code. */
    claudeInputEmpty(rows: string[]): boolean | null
    waitForReady(paneId: string, readBuffer: () => string): Promise<boolean>
    /** Types the prompt once the agent is ready for it; false when it was not delivered. */
    submitPrompt(paneId: string, text: string, line: PaneLine): Promise<boolean>
    /** The process ended: status, completion, attention, auto-continue, the working turn, readiness. */
    paneEnded(paneId: string, reason: 'exited' | 'interrupted'): void
    /** The process of a sleeping pane ended: only its readiness and the mark of its hooks go. */
    paneSlept(paneId: string): void
    /** The pane is free: its record in the agent registry is closed. */
    release(paneId: string): void
  }
  autoContinue: {
    waiting(paneId: string): boolean
    userInput(paneId: string): void
  }
  limits: {
    /** The pane waits for its usage limit to be reset. */
    waiting(paneId: string): boolean
    userInput(paneId: string): void
    /** The human goes on by himself: offer, wait and continuation of the pane are dropped. */
    giveUpContinuation(paneId: string): void
    forget(paneId: string): void
    /** The agent homes with which a pane of this account runs. */
    storeEnv(agent: string, accountId?: string): Env
  }
  sleeper: {
    isAsleep(paneId: string): boolean
    /** The process ended because the pane was put to sleep, and it goes on sleeping. */
    staysAsleep(paneId: string): boolean
    /** The pane is spawned again. */
    wake(paneId: string): void
    /** Text was typed into the pane. */
    touch(paneId: string): void
    /** Has a window start a sleeping pane and waits for its process. */
    wakeAndWait(paneId: string): Promise<unknown>
  }
  turns: {
    /** What to tell the user when the conversation to resume was never saved. */
    lostTranscriptNote(options: SpawnOptions, home: string, located?: LocatedSession): string | undefined
    /** Continues a turn that a restart cut off. */
    resume(options: SpawnOptions, transcriptLost: boolean): void
    /** The human typed: a turn that is about to be continued is left to him. */
    userInput(paneId: string): void
    forget(paneId: string): void
  }
  conversations: {
    isLinked(paneId: string): boolean
    link(options: SpawnOptions, env: Env): Promise<unknown>
    unlink(paneId: string): Promise<unknown>
    /** Types a hand-off that waits for the pane into its new process. */
    deliverSeed(paneId: string, respawned: boolean): Promise<unknown>
    locateClaudeSession(
      sessionId: string,
      place: { home: string; cwd: string; fresh: boolean },
    ): Promise<LocatedSession | undefined>
  }
  network: {
    planSpawn(options: SpawnOptions): Promise<LaunchPlan>
    prepareTerminalPool(options: SpawnOptions, plan: LaunchPlan): Promise<LaunchPlan>
    /** The plan's environment with the overlay over it, except for what the plan must keep. */
    mergeEnv(plan: LaunchPlan, overlay: Env, kind: 'env' | 'settingsEnv'): Env
    notePaneSpawn(paneId: string, plan: LaunchPlan): void
    feedPaneOutput(paneId: string, data: string): void
    forgetPane(paneId: string): void
    /** Masks login tokens; everything that goes to the disk passes it. */
    redactLoginTokens(text: string): string
  }
  browser: {
    prepare(options: SpawnOptions, env: Env): Promise<unknown>
    mcpConfigFor(paneId: string): string | undefined
    feedOutput(paneId: string, data: string): void
    forgetOutput(paneId: string): void
    /** The agent's tabs, its access to the browser tools and their configuration. */
    release(paneId: string): void
    /** No browser pane uses the pane's own browser profile. */
    partitionFree(paneId: string): boolean
    purgePartition(paneId: string): Promise<unknown>
  }
  copies: {
    /** May put the pane into its own working copy of the project, which is made first. */
    routeSpawn(options: SpawnOptions): Promise<SpawnOptions>
    paneExited(paneId: string): void
  }
  extensions: {
    prepare(paneId: string, cwd: string, agent: string, mcpConfig?: string): Promise<ExtensionLaunch>
    release(paneId: string): void
  }
  ownAgent: { forgetPane(paneId: string): void }
}

const nothing = () => {}
const no = () => false
const noEnv = () => ({})

export const passThrough: PaneNeighbours = {
  app: { quitting: no, trackFunnel: nothing },
  harness: {
    attach: nothing,
    input: nothing,
    blockingDialog: no,
    claudeInputEmpty: () => null,
    waitForReady: async () => true,
    submitPrompt: async (_paneId, text, line) => line.sendText(text, true),
    paneEnded: nothing,
    paneSlept: nothing,
    release: nothing,
  },
  autoContinue: { waiting: no, userInput: nothing },
  limits: { waiting: no, userInput: nothing, giveUpContinuation: nothing, forget: nothing, storeEnv: noEnv },
  sleeper: { isAsleep: no, staysAsleep: no, wake: nothing, touch: nothing, wakeAndWait: async () => {} },
  turns: { lostTranscriptNote: () => undefined, resume: nothing, userInput: nothing, forget: nothing },
  conversations: {
    isLinked: no,
    link: async () => {},
    unlink: async () => {},
    deliverSeed: async () => {},
    locateClaudeSession: async () => undefined,
  },
  network: {
    planSpawn: async () => ({ env: {}, settingsEnv: {} }),
    prepareTerminalPool: async (_options, plan) => plan,
    mergeEnv: (plan, overlay, kind) => ({ ...plan[kind], ...overlay }),
    notePaneSpawn: nothing,
    feedPaneOutput: nothing,
    forgetPane: nothing,
    redactLoginTokens: (text) => text,
  },
  browser: {
    prepare: async () => {},
    mcpConfigFor: () => undefined,
    feedOutput: nothing,
    forgetOutput: nothing,
    release: nothing,
    partitionFree: no,
    purgePartition: async () => {},
  },
  copies: { routeSpawn: async (options) => options, paneExited: nothing },
  extensions: { prepare: async () => ({ env: {}, settingsEnv: {}, configOverrides: [] }), release: nothing },
  ownAgent: { forgetPane: nothing },
}
