/** When a port of a preview counts as ready. */
export interface PortHealth {
  path: string
  /** the expected answer, 200 to 299 */
  status: number
  /** what the body of the answer must hold */
  contains?: string
}

export interface WorkspacePort {
  name: string
  /** the preferred port; a preview gets another one when it is taken */
  port: number
  health?: PortHealth
}

/** What a project's committed `.yelto/workspace.json` says about its copies. */
export interface WorkspaceConfig {
  version: 1
  setup: string[]
  archive: string[]
  /** private files, which git ignores, that every copy gets */
  copyFiles: string[]
  /** names of the variables that the project's commands receive */
  env: string[]
  ports: WorkspacePort[]
  run?: string
}

export interface PrivateFileCopy {
  path: string
  size: number
  sha256: string
}

/** What the user reviews before a task uses it. */
export interface WorkspaceProfile {
  /** the commit that was read */
  checkpoint: string
  /** whether that commit has the file at all */
  present: boolean
  config: WorkspaceConfig
  copies: PrivateFileCopy[]
  /** over commit, configuration and private files: any change of them needs a new review */
  digest: string
}

export interface WorkspaceConsent {
  /** of the profile that the user saw */
  digest: string
  /** Private files and variables may be passed on. */
  privateData: boolean
}

export const emptyWorkspaceConfig = (): WorkspaceConfig => ({
  version: 1,
  setup: [],
  archive: [],
  copyFiles: [],
  env: [],
  ports: [],
})

export const portEnvironmentName = (name: string): string => `YELTO_PORT_${name.toUpperCase().replaceAll('-', '_')}`
