import { useLayoutEffect, useRef } from 'react'
import { useWorkspaceVisible } from '#pages/model/panes'
import type { Pane } from '#shared/window/state'
import type { BubbleRule } from './bubble.ts'
import { terminalPool } from './hosts.ts'

export interface TerminalSlotProps {
  pane: Pane
  /** The root folder of the workspace. */
  cwd: string
  workspaceId: string
  active: boolean
  /** The user pressed into the terminal. */
  onFocus(): void
  /** The highest claim shows the terminal; the others stay empty. */
  priority?: number
  bubble?: readonly BubbleRule[]
}

/** The place where a pane's terminal appears. The terminal itself lives in the pool and outlives the place. */
export function TerminalSlot({ pane, cwd, workspaceId, active, onFocus, priority = 0, bubble }: TerminalSlotProps) {
  const element = useRef<HTMLDivElement>(null)
  const slotId = useRef<number>(undefined)
  const visible = useWorkspaceVisible()
  const props = { pane, cwd, workspaceId, active, visible }
  const latest = useRef({ props, onFocus, bubble })
  latest.current = { props, onFocus, bubble }

  useLayoutEffect(() => {
    if (!element.current) return
    const { props, onFocus, bubble } = latest.current
    const id = terminalPool.claim(pane.id, element.current, priority, props, onFocus, bubble)
    slotId.current = id
    return () => {
      slotId.current = undefined
      terminalPool.release(id)
    }
  }, [pane.id, priority])

  useLayoutEffect(() => {
    if (slotId.current !== undefined) terminalPool.update(slotId.current, props, onFocus, bubble)
  })

  return <div ref={element} className="terminal-slot" />
}
