import type { AgentAccess, ChatEngineId } from '#shared/programs/chats'

export const FACE_SHAPES = ['round', 'square', 'blob', 'diamond', 'hex', 'pill'] as const
export type FaceShape = (typeof FACE_SHAPES)[number]

export const FACE_EYES = ['dots', 'happy', 'focus', 'wide', 'wink', 'sleepy'] as const
export type FaceEyes = (typeof FACE_EYES)[number]

export interface AgentFace {
  shape: FaceShape
  /** `#rrggbb` in lower case. */
  color: string
  eyes: FaceEyes
}

export const AGENT_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max'] as const
export type AgentEffort = (typeof AGENT_EFFORTS)[number]

export const AGENT_ACCESS = ['read', 'edits', 'full'] as const satisfies readonly AgentAccess[]

/** A named, lasting member of the user's team. */
export interface TeammateAgent {
  id: string
  name: string
  face: AgentFace
  engine: ChatEngineId
  /** What the agent is told in every chat. */
  brief: string
  /** The agent's working folder, with its memory notes and skills. */
  home: string
  /** Further folders in which the agent may work. */
  places: string[]
  model?: string
  effort?: AgentEffort
  access: AgentAccess
  /** How much of its memory notes a chat begins with. */
  memoryBudgetTokens: number
  canMessageAgents: boolean
  canRunRoutines: boolean
  writeSkills: boolean
  pinned?: true
  createdAt: number
  updatedAt: number
}

/**
 * What a page may set. A key of a patch replaces the stored field also with an empty value: `model: undefined` clears
 * the model, and a face is replaced whole.
 */
export type AgentPatch = {
  [Name in keyof Omit<TeammateAgent, 'id' | 'createdAt' | 'updatedAt' | 'face' | 'effort' | 'pinned'>]?:
    | TeammateAgent[Name]
    | undefined
} & { face?: Partial<AgentFace>; effort?: AgentEffort | '' | undefined; pinned?: boolean | undefined }

export type AgentSpec = AgentPatch & { name: string }

/** A card that a model has thought up from a description. */
export interface AgentCardDraft {
  name: string
  brief: string
  face: AgentFace
}

/** A memory note in an agent's home. */
export interface MemoryNoteEntry {
  /** The file's name without its ending. */
  name: string
  size: number
  mtime: number
}

export interface AgentSkillEntry {
  slug: string
  name: string
  description: string
  /** The path of the skill's `SKILL.md`. */
  path: string
}
