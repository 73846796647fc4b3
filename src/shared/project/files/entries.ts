export interface FsEntry {
  name: string
  path: string
  /** A link is never followed. */
  kind: 'dir' | 'file' | 'symlink'
  /** Of a link: what it leads to can be listed. */
  toFolder?: true
  size?: number
  mtime?: number
  hidden?: true
  /** A folder of dependencies or build output. */
  heavy?: true
}

export type FsStatResult =
  | { exists: false }
  | {
      exists: true
      kind: FsEntry['kind']
      size?: number
      mtime: number
      /** Of the file that a link leads to: the version by which its text is read and written. */
      targetMtime?: number
    }

export interface FsChange {
  root: string
  /** The root itself among them: anything may have changed. */
  paths: string[]
  ts: number
}

export interface PathInfo {
  exists: boolean
  isDir: boolean
  mtimeMs?: number
}
