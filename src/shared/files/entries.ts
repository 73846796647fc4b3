export interface FsEntry {
  name: string
  path: string
  /** A link is never followed. */
  kind: 'dir' | 'file' | 'symlink'
  size?: number
  mtime?: number
  hidden?: true
}

export interface PathInfo {
  exists: boolean
  isDir: boolean
  mtimeMs?: number
}
