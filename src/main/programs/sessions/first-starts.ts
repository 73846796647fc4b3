import { statSync } from 'node:fs'
import { messageOf } from '#shared/base'
import { openNotes } from './notes.ts'

function changedAt(file: string): number {
  try {
    return statSync(file).ctimeMs
  } catch {
    return 0 // it is not there
  }
}

export interface FirstStart {
  /** the program's file */
  path: string
  /** where it keeps its sessions */
  home: string
  hasStore(): boolean
  /** Starts the program for nothing else; answers whether its store is ready. */
  prepare(): Promise<boolean>
}

/**
 * A new version may change its store at its first start. Several at once, such as the panes of a workspace, fail over that, so
 * a run that does nothing else comes first.
 */
export function createFirstStarts(program: 'codex' | 'opencode') {
  /**
   * By store: the program that has prepared it. The store's own time tells nothing: a program from before the update may still
   * run in a pane and write to it.
   */
  const preparedBy = openNotes(program, 'prepared')
  /** What this process has done about it. */
  const preparations = new Map<string, Promise<void>>()

  async function begin({ home, hasStore, prepare }: FirstStart, version: string) {
    if (hasStore() && preparedBy.get(home) === version) return
    try {
      if (await prepare()) preparedBy.set(home, version)
    } catch (error) {
      console.warn(`[${program}] хранилище не подготовлено:`, messageOf(error))
    }
  }

  return (start: FirstStart): Promise<void> => {
    const version = `${start.path}|${changedAt(start.path)}`
    const key = `${version}|${start.home}`
    const preparation = preparations.get(key) ?? begin(start, version)
    preparations.set(key, preparation)
    return preparation
  }
}
