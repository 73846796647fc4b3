/**
 * What travels between a page and the main process. Each text is one encoded value:
 * `post` carries a PageFrame, `ask` a Question and its encoded answer, `onFrame` a MainFrame
 * whose long texts stand beside it.
 */
export type PageFrame = [kind: 'r' | 'm', id: number, channel: string, args: unknown[]]

export type Question = [channel: string, args: unknown[]]

export type MainFrame =
  /** The answer of the request with this id, or the error's text. */
  ['a', id: number, ok: boolean, valueOrError: unknown] | ['e', channel: string, args: unknown[]]

/** The transport to the main process, which the window layer gives to the bridge script in each page. */
export interface BridgeTransport {
  post(text: string): void
  /** Synchronous: blocks the page until the answer is there; throws when there is none. */
  ask(text: string): string
  onFrame(listener: (text: string, beside: readonly string[]) => void): void
  /** Called when the page goes, before its own scripts hear of it. */
  onLeave(listener: () => void): void
  /** Path on disk of a dropped, pasted or chosen file; empty for one that lives only in memory. */
  pathOf(file: File): string
  values: {
    platform: string
    windowsBuild: number
  }
}
