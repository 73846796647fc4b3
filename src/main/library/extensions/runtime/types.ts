import type { DesktopWindow } from '#desktop'
import type { ExtensionManifest, ExtensionWorkspaceEvent } from '#shared/library/items'

/** The page of an extension that makes a request. */
export interface ExtensionCaller {
  /** Of the extension. */
  readonly id: string
  /** Of the runtime that the page belongs to. */
  readonly generation: string
  /** True for the hidden page that runs the extension's main module. */
  readonly runtime: boolean
  isGone(): boolean
  /** A piece of a response that the page streams. */
  sendChunk(chunk: { id: string; text: string }): void
}

/** An answer that is JSON already. Reading and writing a long one anew would hold up the main process. */
export class JsonAnswer {
  constructor(readonly json: string) {}
}

/** Answers one request of a page, or fails with a text that the extension may read. */
export type ExtensionRpc = (caller: ExtensionCaller, method: string, args: unknown[]) => Promise<unknown>

export interface RuntimeOptions {
  manifest: ExtensionManifest
  /** The package folder of the current version. */
  folder: string
  /** The runtime ended by itself, or had to be ended: a page died or hung, or a handler did not finish in time. */
  failed(): void
}

/** One run of an extension: its hidden page, up to five windows, and at most one surface. Disposal is final. */
export interface ExtensionRuntime {
  /** New for each runtime, so that pages of an earlier one lose their access. */
  readonly generation: string
  /** Starts the extension once; later calls answer the same start. */
  activate(): Promise<void>
  openPage(id: string): Promise<void>
  /** Shows a declared page over the workspace with that root. */
  openSurface(id: string, root: string, kind: 'tab' | 'panel', window: DesktopWindow): Promise<void>
  closeSurface(): void
  setSurfaceVisible(visible: boolean): void
  /** The surface closes when it belongs to another root. */
  selectWorkspace(root: string | undefined): void
  emitWorkspace(event: ExtensionWorkspaceEvent): void
  /** Runs a handler of the hidden page. It may take a minute, in which questions to the user do not count. */
  invoke(kind: 'command' | 'tool', id: string, input: unknown): Promise<unknown>
  /** The user is asked something on behalf of the extension, until the returned function is called. */
  questionOpen(): () => void
  /** A window or surface is open, or a handler runs. */
  hasWork(): boolean
  dispose(): void
}

export interface ExtensionRuntimes {
  create(options: RuntimeOptions): ExtensionRuntime
  /** The window of an extension that has the focus. */
  focused(): DesktopWindow | undefined
}
