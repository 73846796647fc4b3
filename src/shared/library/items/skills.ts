import type { SkillAgent } from './install.ts'

/** Where a skill works: everywhere, or only in the places listed. */
export interface SkillReach {
  mode: 'everywhere' | 'selected'
  workspaceIds: string[]
  paneIds: string[]
}

export interface MySkill {
  slug: string
  name: string
  description: string
  origin: 'user' | 'workspace'
  workspaceId?: string
  workspaceName?: string
  dir: string
  claudeInstalled: boolean
  claudeEnabled: boolean
  codexInstalled: boolean
  codexEnabled: boolean
  /** The copy for Codex differs from the skill. */
  codexDrifted: boolean
  visibilityError?: string
  reach: SkillReach
  /** In milliseconds; 0 when unknown. */
  updatedAt: number
}

export interface SkillRoot {
  id: string
  name: string
  root: string
}

/** Names one own skill. */
export interface SkillPlace {
  slug: string
  scope: 'user' | 'workspace'
  root?: string
}

export interface SkillDraft extends SkillPlace {
  description: string
  instructions: string
  alsoCodex: boolean
}

export type SkillCode = 'bad-slug' | 'exists' | 'missing'

/** `warning`: what came of it that the user does not expect. */
export type SkillResult<Done = object> =
  ({ ok: true; slug: string; warning?: string } & Done) | { ok: false; error: string; code?: SkillCode }

export type SkillSaved = SkillResult<{ dir: string }>

export interface SkillSource {
  description: string
  instructions: string
}

export interface SkillSwitch extends SkillPlace {
  agent: SkillAgent
  enabled: boolean
}

export interface ReachRequest extends SkillPlace {
  workspaceId?: string
  reach: SkillReach
  /** All workspaces that the page knows, with their panes. */
  known: { id: string; paneIds: string[] }[]
}

export type ReachReply = { ok: true; reach: SkillReach; error?: string } | { ok: false; error: string }
