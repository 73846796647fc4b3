export interface UpdateInfo {
  version: string
  releaseName?: string
  releaseNotes?: string
  releaseDate?: string
}

export interface DownloadProgress {
  percent: number
  transferred: number
  total: number
  bytesPerSecond: number
}

export type UpdaterEvent =
  | { type: 'checking' }
  | { type: 'available' | 'not-available' | 'downloaded'; info: UpdateInfo }
  | ({ type: 'progress' } & DownloadProgress)
  | { type: 'error'; message: string }
