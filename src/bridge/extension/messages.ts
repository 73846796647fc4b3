// What passes between an extension's page and the main process, as JSON.

import type { ExtensionWorkspaceEvent } from '#shared/library/items'

export interface ExtensionInvocation {
  requestId: string
  kind: 'command' | 'tool'
  /** Of the command or tool. */
  id: string
  input: unknown
}

export type FromExtension =
  | { ask: number; method: string; args: unknown[] }
  | { ready: true }
  /** With a value or an error. */
  | { requestId: string; value?: unknown; error?: string }

export type ToExtension =
  | { answer: number; value?: unknown; error?: string }
  | { invoke: ExtensionInvocation }
  | { chunk: { id: string; text: string } }
  | { workspace: ExtensionWorkspaceEvent }

/** What the bridge lets through. The main process holds every page to the same. */
export const EXTENSION_LIMITS = {
  /** Requests of one page that wait for their answers. */
  open: 16,
  /** Characters of a request. */
  request: 2_200_000,
  /** Characters of what a handler answers. */
  result: 2_000_000,
}

/** Requests of the object `yeltoPlugin`, by group. */
export const EXTENSION_REQUESTS = {
  auth: ['connect'],
  storage: ['get', 'set', 'delete'],
  credentials: ['list', 'remove'],
  http: ['request', 'cancel'],
  operations: ['list', 'set'],
  workspace: ['roots', 'read', 'write', 'list', 'current'],
  ui: ['notify', 'openExternal', 'openPage', 'openTab', 'openPanel', 'closeSurface'],
  aiProviders: ['register'],
  networkProviders: ['register'],
  commands: ['execute'],
}
