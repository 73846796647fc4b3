import type { AgentAccess } from '#shared/programs/chats'

// What a chat needs to know of the teammate agent that it belongs to.

export interface AgentCard {
  name: string
  brief: string
  access: AgentAccess
  home: string
  /** Further folders in which it works. */
  places: string[]
  writeSkills: boolean
  canMessageAgents: boolean
  engine?: string
  model?: string
  effort?: string
  memoryBudgetTokens?: number
}

export interface MemoryNote {
  name: string
  text: string
}

export interface AgentContext {
  agent: AgentCard
  /** The newest first. */
  memory: MemoryNote[]
  skills: { name: string; description: string }[]
}

/** An agent's way into the application's own server of tools. */
export interface AgentSession {
  url: string
  release(): void
}
