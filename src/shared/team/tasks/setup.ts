export interface ProjectSetupFile {
  path: string
  /** 0 when it was not read */
  size: number
  sha256?: string
  mode?: '100644' | '100755'
  /** why it cannot be chosen */
  excluded?: string
}

/** What a folder lacks to hold tasks, and what its first commit could be made of. */
export interface ProjectSetupPreview {
  root: string
  /** `folder`: no repository; `nested`: inside another one; `unborn`: a repository without a commit */
  state: 'folder' | 'nested' | 'repository' | 'unborn'
  repository?: string
  checkpoint?: string
  files: ProjectSetupFile[]
  digest: string
}

export interface ProjectSetupInput {
  root: string
  /** of the preview that the user saw */
  digest: string
  paths: string[]
  author: { name: string; email: string }
  confirmed: boolean
}

export interface ProjectSetupResult {
  root: string
  commit: string
  files: number
}
