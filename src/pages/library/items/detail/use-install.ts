import { useEffect, useState } from 'react'
import { useTellWhenGone } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { CatalogItem, InstallProgress, InstallRequest, InstallResult } from '#shared/library/items'
import { itemName } from '../catalog/item.ts'
import type { ChangedPlace } from '../panes/claude-panes.ts'

export type ChangeKind = 'install' | 'uninstall'

/** The project's folder goes with its workspace. */
export type InstallPlace = ChangedPlace & Pick<InstallRequest, 'cwd'>

type Failure = Extract<InstallResult, { ok: false }>

export type Phase =
  | { name: 'idle' | 'form' }
  | { name: 'busy' | 'done'; kind: ChangeKind }
  | { name: 'error'; kind: ChangeKind; failure: Failure }

/** Enough to see what the program does. */
const SHOWN_LINES = 61

/** Installs an item or removes it, and keeps what is said meanwhile. */
export function useInstall(item: CatalogItem, onChanged: (kind: ChangeKind, place: ChangedPlace) => void) {
  const [phase, setPhase] = useState<Phase>({ name: 'idle' })
  const [lines, setLines] = useState<readonly string[]>([])
  const tellWhenGone = useTellWhenGone()

  useEffect(() => {
    const add = ({ itemId, line }: InstallProgress) => {
      if (itemId === item.id) setLines((before) => [...before, line].slice(-SHOWN_LINES))
    }
    return yelto.onLibraryProgress(add)
  }, [item.id])

  async function run(kind: ChangeKind, { scope, workspaceId, cwd }: InstallPlace, inputs?: Record<string, string>) {
    const send = kind === 'install' ? yelto.libraryInstall : yelto.libraryUninstall
    setPhase({ name: 'busy', kind })
    setLines([])
    const failed = (error: unknown): Failure => ({
      ok: false,
      itemId: item.id,
      code: 'failed',
      error: messageOf(error),
    })
    const result = await send({ itemId: item.id, scope, workspaceId, cwd, inputs }).catch(failed)
    if (!result.ok) {
      setPhase({ name: 'error', kind, failure: result })
      tellWhenGone(`Не удалось ${kind === 'install' ? 'установить' : 'удалить'} «${itemName(item)}». ${result.error}`)
      return
    }
    setPhase({ name: 'done', kind })
    onChanged(kind, { scope, workspaceId })
  }

  return { phase, lines, run, show: (name: 'idle' | 'form') => setPhase({ name }) }
}
