import type { SkillAgent } from './install.ts'

/** As whom Claude Code signs in, at services that let in only clients they know. */
export interface OauthClient {
  clientId?: string
  callbackPort?: number
}

export type ImportServer =
  | { command: string; args: string[]; env?: Record<string, string> }
  | {
      type: 'http' | 'sse'
      url: string
      headers?: Record<string, string>
      oauth?: OauthClient
    }

export type ImportCandidate =
  | { kind: 'mcp'; name: string; server: ImportServer; from: string; secretKeys: string[] }
  | { kind: 'skill'; repo: string; ref?: string; path?: string; skill?: string; from: string }
  | { kind: 'catalog'; slug: string; from: string }

/** What a page gets of a candidate: secrets are masked, and it is named by its key alone. */
export interface ImportView {
  key: string
  /** The program that it was found in. */
  source?: string
  candidate: ImportCandidate
}

export interface ImportCheck {
  app: string
  found: number
  error?: string
}

export interface ImportApplyRequest {
  key: string
  name?: string
  targets: SkillAgent[]
  scope?: 'user' | 'project'
  cwd?: string
}

export interface ImportApplyResult {
  target: SkillAgent
  ok: boolean
  message: string
}
