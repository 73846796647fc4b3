/** What the settings show of Claude Code's own settings file. */
export interface ClaudeConfig {
  exists: boolean
  model: string
  permissionMode: string
  effortLevel: string
  theme: string
  path: string
}

/** An absent value stays as it is, an empty one is removed. */
export type ClaudeConfigPatch = Partial<Pick<ClaudeConfig, 'model' | 'permissionMode' | 'effortLevel' | 'theme'>>
