import type { ProgramWith } from '#shared/programs/harness'
/** For all projects, or in one project's folder. */
export type InstallScope = 'user' | 'project'

export interface InstallRequest {
  itemId: string
  scope: InstallScope
  /** Only for the record of what was installed. */
  workspaceId?: string
  /** The project's folder. */
  cwd?: string
  /** By the keys of the item's inputs. */
  inputs?: Record<string, string>
}

export type InstallResult =
  | { ok: true; itemId: string }
  | {
      ok: false
      itemId: string
      code: 'unknown-item' | 'inputs' | 'no-claude' | 'failed' | 'cancelled'
      error: string
      stderrTail?: string
    }

export interface InstallPreview {
  preview: string
  via: string
  target?: string
}

export interface InstallProgress {
  itemId: string
  phase: 'start' | 'marketplace' | 'run' | 'download' | 'done' | 'error' | 'cancelled'
  line: string
}

export type SkillAgent = ProgramWith<'skillsReach'>

/** Whether each agent program may see a skill. */
export type SkillVisibilityState = Record<SkillAgent, boolean>

export type SkillAgentState = Record<SkillAgent, { installed: boolean; enabled: boolean }>

/** What the agent programs have, for the user and for one folder. */
export interface InstalledSnapshot {
  /** Catalog items that count as installed. */
  ids: string[]
  mcpNames: string[]
  pluginIds: string[]
  skillSlugs: string[]
  skillStates: Record<string, SkillAgentState>
  /** Claude Code's answer is missing. */
  degraded: boolean
  checkedAt: number
}

export interface AttachmentRoot {
  id: string
  name: string
  root: string
}

/** One place where a catalog item is attached. */
export interface ItemAttachment {
  scope: InstallScope
  workspaceId?: string
  label: string
  skillState?: SkillAgentState
  visibilityError?: string
}

export interface CatalogSkillSwitch {
  itemId: string
  scope: InstallScope
  workspaceId?: string
  cwd?: string
  agent: SkillAgent
  enabled: boolean
}

export type VisibilityReply = { ok: true; state: SkillVisibilityState } | { ok: false; error: string }
