import { create } from 'zustand'
import { type Common, shareValues } from '#pages/kit/system'
import { whenPanesGo } from '#pages/model/workspaces'

/** A new object for every time that somebody asks for the file. */
export interface ShownFile {
  path: string
  /** The editor goes there, and has the keyboard. `last`: where the user was in it. */
  line?: number | 'last'
}

/** By files pane. */
export const useShownFiles = create<Readonly<Record<string, ShownFile>>>(() => ({}))

let common: Common<string> | undefined

export function showFile(paneId: string, path: string, line?: ShownFile['line']): void {
  useShownFiles.setState({ [paneId]: { path, ...(line !== undefined && { line }) } })
  common?.set(paneId, path)
}

function forget(paneId: string): void {
  useShownFiles.setState(({ [paneId]: _, ...rest }) => rest, true)
  common?.set(paneId, undefined)
}

/** All windows know which file a pane shows, and the next start of the application does too. */
export function shareShownFiles(): () => void {
  common = shareValues<string>('shown-files', (paneId, path) => {
    if (path === undefined) forget(paneId)
    else useShownFiles.setState({ [paneId]: { path } })
  })
  const unsubscribe = whenPanesGo((paneId) => {
    if (useShownFiles.getState()[paneId]) forget(paneId)
  })
  return () => {
    unsubscribe()
    common?.end()
    common = undefined
  }
}
