import type { ToolCaller } from '#main/base/rpc'
import type { ConsentRequest } from '#main/window/shell'
import type { HostingServer } from '#shared/online/hosting'
import type { HostingService } from '../service.ts'
import type { ToolArguments } from './arguments.ts'
import type { ToolTasks } from './tool-tasks.ts'

export interface AppKey {
  baseUrl: string
  keyId: number
  env: Record<string, string>
}

export interface HostingToolDeps {
  service(): Promise<HostingService>
  /** `cwd` is where the pane's program works now, or else its project. */
  pane(caller: ToolCaller): Promise<{ title?: string; cwd?: string }>
  confirm(request: ConsentRequest, signal: AbortSignal): Promise<boolean>
  /** Makes a key of the model router for an app. */
  routerKey(app: string): Promise<AppKey>
  /** Where the user sees his keys and balance; empty when the build names no site. */
  routerPage: string
}

/** One call of an agent, with what its tools have in common. */
export interface HostingCall {
  args: ToolArguments
  caller: ToolCaller
  signal: AbortSignal
  service: HostingService
  tasks: ToolTasks
  /** How the human reads who asks. */
  agent: string
  cwd?: string
  /** The server that is meant; rejects when it is not clear which. */
  target(): Promise<HostingServer>
  /** Rejects unless the human allows it. */
  ask(request: ConsentRequest): Promise<void>
}

export type HostingTool = (call: HostingCall) => Promise<string>
