import type { Clock, PromptDelivery } from '#main/programs/harness'
import type { AgentRegistry } from './agent-registry.ts'

/** The commands of one tab of the built-in browser. A failure may carry a short `code`. */
export interface BrowserDriver {
  navigate(url: string): Promise<unknown>
  snapshot(): Promise<unknown>
  click(ref: string): Promise<unknown>
  type(ref: string, text: string, how: { slowly: boolean; clear: boolean; submit: boolean }): Promise<unknown>
  fillForm(fields: unknown[], submitRef?: string): Promise<unknown>
  pressKey(key: string, modifiers: number): Promise<unknown>
  scroll(options: { ref?: string; direction?: string; amount?: number }): Promise<unknown>
  waitFor(options: { text?: string; refGone?: string; urlMatches?: string; ms?: number }): Promise<unknown>
  evaluate(expr: string): Promise<unknown>
  screenshot(): Promise<unknown>
}

export interface BrowserControl {
  /** The browser pane that serves the workspace; made when there is none. */
  ensure(place: { workspaceId: string; paneId?: string }): Promise<unknown>
  driver(paneId: string): Promise<BrowserDriver | undefined>
  /** False for an unknown pane. */
  takeOver(paneId: string): Promise<boolean>
}

export interface OwnAgent {
  submit(command: { text: string; source: 'control'; contextWorkspaceId?: string }): Promise<unknown>
}

/** What the control service reaches in the application. */
export interface ControlDeps {
  /** Runs a command in the main window's page. */
  inPage(cmd: string, payload: object): Promise<unknown>
  prompts: PromptDelivery
  sendText(paneId: string, text: string, enter: boolean): boolean
  /** Starts the process of a sleeping pane and waits for it; true only when it woke the pane. */
  wakePane(paneId: string): Promise<boolean>
  /** Starts the pane's program anew, whether a window shows the pane or not; false when it has none. */
  restartPane(paneId: string): Promise<boolean>
  getBuffer(paneId: string): string
  /** The three take the body as it was posted, and return at once. */
  onAgentHook(body: unknown): void
  onCodexComplete(body: unknown): void
  onOpencodeHook(body: unknown): void
  yelt: OwnAgent
  /** How many windows were reloaded. */
  reloadRenderers(): number
  hotfixActive(): boolean
  browser: BrowserControl
  /** The release queue of pane copies. */
  parallel(
    command: string,
    body: object,
    paneId: string,
    callerWaits: () => boolean,
  ): Promise<{ text: string; code: number }>
  /** Saves what an update from outside would lose. */
  prepareUpdate(): Promise<{ panes: number; chats: number }>
  version: string
  controlPort?: number
}

type Body = Readonly<Record<string, unknown>>

/** A request whose Host and token were accepted. */
export interface Call {
  deps: ControlDeps
  agents: AgentRegistry
  clock: Clock
  /** Runs a command in the main window's page. */
  page(cmd: string, payload: object): Promise<Record<string, unknown>>
  path: string
  query: URLSearchParams
  body: Body
  /** the pane and the workspace that the caller says it runs in */
  callerPane: string
  callerWorkspace: string
  callerWaits(): boolean
}

export interface Answer {
  status: number
  value: unknown
}

export type Route = (call: Call) => Answer | Promise<Answer>

export const ok = (value: unknown): Answer => ({ status: 200, value })
export const fault = (status: number, error: string, code?: string): Answer => ({
  status,
  value: code ? { error, code } : { error },
})
