import type { PromptFiles } from './launch-command.ts'

type Env = Record<string, string>

/** A pane as the library's skill switches see it. */
export interface ReachContext {
  paneId: string
  workspaceId?: string
  cwd: string
  /** the Codex home of this launch */
  codexStore: string
}

/** What the launch of a pane asks of other subsystems. Every answer comes at once: the spawn waits for it. */
export interface LaunchServices {
  /** the keys of library items, by variable name */
  storedSecretEnv(): Env
  claudeSessionExists(cwd: string, sessionId: string, home: string): boolean
  /** the file of a Codex session */
  findCodexRollout(sessionId: string, home: string): string | undefined
  /** Makes a Codex session that names no model provider fit for resuming; throws when it can't. */
  repairCodexSessionProvider(rollout: string, home: string): unknown
  /** the major version of OpenCode, when it is known already */
  opencodeMajorSync(command: string, env: Env): number | undefined
  /** the pane's own Claude Code settings; none when there is nothing to set */
  writePaneClaudeSettings(context: ReachContext, env: Env): string | null
  codexSkillsOverride(context: ReachContext): string | null
  /** the browser tools prepared for the pane, as each program takes them */
  mcpConfigFor(paneId: string): string | undefined
  codexBrowserFor(paneId: string): { overrides: string[]; env: Env } | undefined
  opencodeBrowserFor(paneId: string): { url: string } | undefined
  /** instructions for an agent that works in its own copy of the project */
  parallelLaunchExtras(paneId: string, agent: string): { codexOverride?: string; promptFiles?: PromptFiles }
}

const none = () => undefined

/** Stands in for services that aren't there: panes then start without what those would add. */
export const noLaunchServices: LaunchServices = {
  storedSecretEnv: () => ({}),
  claudeSessionExists: () => false,
  findCodexRollout: none,
  repairCodexSessionProvider: none,
  opencodeMajorSync: none,
  writePaneClaudeSettings: () => null,
  codexSkillsOverride: () => null,
  mcpConfigFor: none,
  codexBrowserFor: none,
  opencodeBrowserFor: none,
  parallelLaunchExtras: () => ({}),
}
