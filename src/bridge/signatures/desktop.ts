export interface PathInfo {
  exists: boolean
  isDir: boolean
  mtimeMs?: number
}

export interface DesktopSignatures {
  popoutWorkspace(workspaceId: string): true
  dockWorkspace(workspaceId: string): true
  listPopouts(): string[]
  toggleFullscreen(): boolean
  setFullscreen(on: boolean): boolean
  onWindowFullscreenChanged: [on: boolean]
  windowSetTitleBarOverlay(colors: { color: string; symbolColor: string }): void
  onWindowReturned: [absence: { since: number; awayMs: number }]
  onPopoutsChanged: [workspaceIds: string[]]

  pickFolder(): string | null

  openExternal(url: string): void
  /** Empty when it opened, else the reason. */
  openPath(path: string): string
  showItemInFolder(path: string): void
  pathInfo(path: string): PathInfo
  pathResolve(text: string, cwd: string): PathInfo & { path: string }
  /** Empty when it opened, else the reason. */
  openDoc(path: string): string

  clipboardRead(): string
  clipboardWrite(text: string): void
  clipboardReadImage(): string | null

  crashReport(text: string): void
  onMenuAction: [action: 'settings' | 'select-all']
  onNotifyGoto: [paneId: string]
  onOpenLink: [link: { paneId: string; url: string }]
  appVersion(): string
}
