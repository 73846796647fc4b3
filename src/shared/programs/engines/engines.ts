import type { InstallStep } from './install.ts'

export interface ProgramCheck {
  name: string
  label: string
  found: boolean
  required: boolean
  version?: string
  /** What is wrong with it. */
  hint?: string
  /** How to get it, when it is missing. */
  install?: InstallStep
}

/** How a chat speaks to a program. */
export type ChatTransport = 'claude-stream' | 'codex-appserver' | 'codex-exec'

/** An agent program as it was looked for on this computer. */
export interface DetectedEngine {
  id: string
  label: string
  /** One or two characters in the place of a picture. */
  mark: string
  bin: string
  checkedAt: number
  /** What a pane runs; absent for programs with a kind of pane of their own. */
  command?: string
  found: boolean
  path?: string
  version?: string
  /** What is wrong with it. */
  hint?: string
  /** How to get it, when it is missing. */
  install?: InstallStep
  /** null for a program that is missing or has no chat engine. */
  chatCapable: ChatTransport | null
}
