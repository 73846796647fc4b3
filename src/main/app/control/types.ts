import type { OwnAgentService } from '#main/assistant/own-agent'
import type { Settings } from '#main/base/platform'
import type { Clock } from '#main/base/timing'
import type { Browser } from '#main/browser/panes'
import type { Harness } from '#main/programs/harness'
import type { PaneHands } from '#main/programs/pane-hands'
import type { AgentRegistry } from '#main/programs/sub-agents'
import type { Terminals } from '#main/programs/terminals'
import type { Copies } from '#main/project/copies'
import type { Shell } from '#main/window/shell'

/** What the control service reaches in the application. */
export interface ControlDeps {
  settings: Settings
  shell: Pick<Shell, 'inPage' | 'ui'>
  terminals: Pick<Terminals, 'has' | 'isLaunching' | 'getBuffer' | 'notePane' | 'on'>
  harness: Pick<Harness, 'hooks'> & { prompts: Pick<Harness['prompts'], 'waitForReady'> }
  paneHands: Pick<PaneHands, 'submit' | 'press' | 'change' | 'ending'>
  copies: Pick<Copies, 'parallelHandle'>
  browser: Pick<Browser, 'agents' | 'ensureBrowserPane'>
  ownAgent: Pick<OwnAgentService, 'submit'>
  subAgents: AgentRegistry
  /** Saves what an update from outside would lose. */
  prepareUpdate(): Promise<{ panes: number; chats: number }>
}

type Body = Readonly<Record<string, unknown>>

/** A request whose Host and token were accepted. */
export interface Call {
  deps: ControlDeps
  agents: AgentRegistry
  clock: Clock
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
