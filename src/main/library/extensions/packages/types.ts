import type { ExtensionManifest, ExtensionPermission, ExtensionSelection } from '#shared/library/items'

/** One installed extension, as the registry keeps it. */
export interface ExtensionRecord {
  manifest: ExtensionManifest
  /** The content digest of the current version; names its package folder. */
  hash: string
  enabled: boolean
  grants: ExtensionPermission[]
  /** Folders whose files and workspaces it may use. */
  workspaceRoots: string[]
  /** Folders whose agent sessions get its tools and providers. */
  agentRoots: string[]
  /** The folder that it was installed from for development. */
  development?: string
  /** The replaced version, kept for a way back. */
  previous?: { manifest: ExtensionManifest; hash: string }
  /** The current version has run before, or was gone back to: a start that fails does not bring back the other one. */
  staysOnFailure: boolean
  error?: string
}

/** A package that was read whole and passed every check. */
export interface InspectedPackage {
  manifest: ExtensionManifest
  files: ReadonlyMap<string, Uint8Array>
  hash: string
}

export interface ExtensionStore {
  /** In the order of their first installation. The caller changes them in place and calls `save`. */
  records(): ExtensionRecord[]
  /** Fails for an extension that is not installed. */
  get(id: string): ExtensionRecord
  selections: ExtensionSelection[]
  save(): Promise<void>
  /** Everything has been written. */
  settled(): Promise<void>
  /** The files of the current version. */
  packageDir(id: string): string
  /** Where the extension's own data lies: `state.json`, `credentials.json`. */
  dataDir(id: string): string
  /** For files that are on their way to an installation. */
  readonly staging: string
  /** Reads and checks a package file, or a folder with a built extension. */
  inspect(source: string, development: boolean): Promise<InspectedPackage>
  /** The digest of the current version's files as they lie on the disk now. */
  digestOf(id: string): Promise<string>
  /** The new version is switched off and has no permissions. */
  install(pkg: InspectedPackage, development?: string): Promise<ExtensionRecord>
  rollback(id: string): Promise<ExtensionRecord>
  uninstall(id: string, clearData: boolean): Promise<void>
}
