import type { ChatEngineId } from './engines.ts'

export interface SlashInput {
  engine: ChatEngineId
  root?: string
  workspaceId?: string
}

export interface SlashSkill {
  /** `user/<slug>` or `workspace/<slug>`. */
  id: string
  slug: string
  name: string
  description: string
  /** The file with its instructions. */
  source: string
}

/** The prompt that a command stands for, for the user to read before he sends it. */
export interface SlashPreview {
  text: string
  source: string
  digest: string
}

export function parseSlash(text: string): { name: string; args: string } | undefined {
  const [, name, args = ''] = /^\/([a-z][a-z0-9-]*)(?:\s(.*))?$/is.exec(text.trim()) ?? []
  return name ? { name: name.toLowerCase(), args: args.trim() } : undefined
}
