import { useMemo, useRef, useState } from 'react'
import { tellUser, useIsShown } from '#pages/kit/ui'
import { respawnPane } from '#pages/programs/terminal'
import { messageOf, without } from '#shared/base'
import type { SessionListRow } from '#shared/programs/conversations'
import type { ProviderId } from '#shared/programs/sessions'
import type { Workspace } from '#shared/window/state'
import { launchOf, rowKey } from '../rows.ts'
import { type Elsewhere, OPEN_CANCELLED, type OpenSessionResult, openSessionAs } from './open-session.ts'

/** An open that found its conversation in another workspace. */
export interface Asking extends Elsewhere {
  key: string
  provider: ProviderId
}

export interface OpenActions {
  open(row: SessionListRow, provider?: ProviderId, allowElsewhere?: boolean): Promise<void>
  /** Stops waiting: the hand-off goes on, but no pane opens. */
  cancelOpen(row: SessionListRow): void
  dismissAsk(): void
}

/** Hears of an open's start, without a result, and of its end unless it was cancelled or ended in a question. */
type Report = (result?: OpenSessionResult) => void

/** What the user reads of an open when no list of conversations is there to show it. */
export function messageFor({ ok, error, warnings = [] }: OpenSessionResult): string | undefined {
  if (!ok) return error || 'Не удалось открыть беседу.'
  return warnings.length > 0 ? `Что учесть: ${[...new Set(warnings)].join(' · ')}` : undefined
}

/** Opens rows, each at most once at a time. The actions keep their identity. */
export function useOpening(workspace: Workspace, report: Report) {
  /** When each began, by the key of its row. */
  const [opening, setOpening] = useState<Record<string, number>>({})
  const [asking, setAsking] = useState<Asking>()
  const latest = useRef({ workspace, report })
  latest.current = { workspace, report }
  const isShown = useIsShown()

  const actions = useMemo((): OpenActions => {
    // A cancelled open may still answer after its row was opened again: each is told by its own mark.
    const runs = new Map<string, symbol>()
    const end = (key: string) => {
      runs.delete(key)
      setOpening((all) => without(all, key))
    }
    return {
      async open(row, provider = launchOf(row), allowElsewhere = false) {
        const key = rowKey(row)
        if (runs.has(key)) return
        const run = Symbol(key)
        const cancelled = () => runs.get(key) !== run
        runs.set(key, run)
        setOpening((all) => ({ ...all, [key]: Date.now() }))
        setAsking(undefined)
        latest.current.report()
        const options = { allowElsewhere, cancelled }
        const result = await openSessionAs(row, provider, latest.current.workspace, respawnPane, options).catch(
          (error): OpenSessionResult => ({ ok: false, error: messageOf(error) }),
        )
        if (cancelled()) return
        end(key)
        if (result.elsewhere) return setAsking({ ...result.elsewhere, key, provider })
        if (isShown.current || result.openedIn) return latest.current.report(result)
        // It may have taken half a minute, and the user has left the list.
        const message = messageFor(result)
        if (message) void tellUser(message)
      },
      cancelOpen(row) {
        end(rowKey(row))
        latest.current.report({ ok: false, error: OPEN_CANCELLED })
      },
      dismissAsk: () => setAsking(undefined),
    }
  }, [isShown])

  return { opening, asking, actions }
}
