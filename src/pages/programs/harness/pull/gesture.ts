import { useEffectEvent, useId, useLayoutEffect, useRef, useState } from 'react'
import { consume } from '#pages/kit/hotkeys'
import { useOccluder } from '#pages/kit/ui'
import { METER } from './meter.tsx'
import { AGENT_PULL_MAX, type PullAgent, useAgentPullQueue } from './queue.ts'

/** Down to here a pull may still be an unsteady click. */
const AGENT_PULL_START = 18
const AGENT_PULL_STEP = 24
/** Further to the side, the user has gone elsewhere. */
const SIDEWAYS_LIMIT = 120
const DRAG_THRESHOLD = 8
/** Between the button and its meter. */
const GAP = 4
const EDGE = 8

/** How many agents a pull of this many pixels, right and down, stands for. */
export function agentPullCount(dx: number, dy: number): number {
  if (Math.abs(dx) > SIDEWAYS_LIMIT || dy < AGENT_PULL_START) return 0
  return Math.min(AGENT_PULL_MAX, 1 + Math.floor((dy - AGENT_PULL_START) / AGENT_PULL_STEP))
}

interface Gesture {
  pointerId: number
  x: number
  y: number
  top: number
  left: number
  count: number
  dragged: boolean
  /** The gesture's count is in the queue: what remains is to let go. */
  pinned: boolean
}

/** What the meter shows. */
export type PullView = Pick<Gesture, 'count' | 'top' | 'left'>

interface Pull {
  agent: PullAgent
  workspaceId: string
  onLaunch(count: number): void
}

const HEARD = ['keydown', 'mousedown', 'mouseup', 'contextmenu', 'visibilitychange', 'blur']

export function usePull({ agent, workspaceId, onLaunch }: Pull) {
  const button = useRef<HTMLButtonElement>(null)
  const gesture = useRef<Gesture>(undefined)
  const swallowClick = useRef(false)
  const swallowMenu = useRef(false)
  const anchor = useId()
  const [pressed, setPressed] = useState(false)
  const [view, setView] = useState<PullView>()
  useOccluder(pressed)

  function end() {
    const ended = gesture.current
    if (!ended) return
    gesture.current = undefined
    setPressed(false)
    setView(undefined)
    const { current } = button
    if (current?.hasPointerCapture(ended.pointerId)) current.releasePointerCapture(ended.pointerId)
  }

  function cancel() {
    if (!gesture.current) return
    swallowClick.current = true
    end()
  }

  function pin({ count, top, left }: Gesture) {
    swallowClick.current = true
    swallowMenu.current = true
    useAgentPullQueue.getState().pin({ workspaceId, agent, count, anchor, top, left })
    setPressed(false)
    setView(undefined)
  }

  const hear: Readonly<Record<string, (event: MouseEvent & KeyboardEvent) => void>> = {
    keydown(event) {
      if (event.key !== 'Escape' || !gesture.current) return
      consume(event)
      cancel()
    },
    // While one mouse button is held, pressing another fires no pointer event.
    mousedown(event) {
      const { current } = gesture
      if (event.button !== 2 || !current?.dragged || current.pinned || current.count < 1) return
      consume(event)
      current.pinned = true
      pin(current)
    },
    mouseup(event) {
      if (event.button !== 0 || !gesture.current?.pinned) return
      consume(event)
      end()
    },
    contextmenu(event) {
      if (!swallowMenu.current) return
      consume(event)
      swallowMenu.current = false
    },
    visibilitychange() {
      if (document.hidden) cancel()
    },
    blur(event) {
      if (event.target === window) cancel()
    },
  }
  const onWindowEvent = useEffectEvent((event: Event) => hear[event.type]?.(event as MouseEvent & KeyboardEvent))

  // In the layout phase, so that a button within a menu hears of Escape before the menu does.
  useLayoutEffect(() => {
    const listener = (event: Event) => onWindowEvent(event)
    for (const type of HEARD) addEventListener(type, listener, true)
    return () => {
      for (const type of HEARD) removeEventListener(type, listener, true)
    }
  }, [])

  const own = (pointerId: number) => (gesture.current?.pointerId === pointerId ? gesture.current : undefined)

  const handlers = {
    onPointerDown(event: React.PointerEvent<HTMLButtonElement>) {
      event.stopPropagation()
      const element = event.currentTarget
      if (!event.isPrimary || event.button !== 0 || element.disabled) return
      swallowClick.current = false
      swallowMenu.current = false
      const { left, bottom, width } = element.getBoundingClientRect()
      gesture.current = {
        pointerId: event.pointerId,
        x: event.clientX,
        y: event.clientY,
        top: Math.min(bottom + GAP, innerHeight - METER.foot),
        left: Math.max(EDGE, Math.min(left + width / 2 - METER.width / 2, innerWidth - METER.width - EDGE)),
        count: 0,
        dragged: false,
        pinned: false,
      }
      element.setPointerCapture(event.pointerId)
      setPressed(true)
    },
    onPointerMove(event: React.PointerEvent) {
      const pull = own(event.pointerId)
      if (!pull || pull.pinned) return
      const dx = event.clientX - pull.x
      const dy = event.clientY - pull.y
      const count = agentPullCount(dx, dy)
      const dragged = pull.dragged || Math.hypot(dx, dy) > DRAG_THRESHOLD
      if (count === pull.count && dragged === pull.dragged) return
      Object.assign(pull, { count, dragged })
      if (dragged) setView({ count, top: pull.top, left: pull.left })
    },
    onPointerUp(event: React.PointerEvent<HTMLButtonElement>) {
      const pull = own(event.pointerId)
      if (!pull) return
      const dx = event.clientX - pull.x
      const dy = event.clientY - pull.y
      const dragged = pull.dragged || Math.hypot(dx, dy) > DRAG_THRESHOLD
      swallowClick.current = dragged || pull.pinned
      if (swallowClick.current) {
        event.preventDefault()
        event.stopPropagation()
      }
      end()
      const count = agentPullCount(dx, dy)
      const { offsetWidth, disabled } = event.currentTarget
      if (dragged && !pull.pinned && count > 0 && offsetWidth > 0 && !disabled) onLaunch(count)
    },
    onPointerCancel: cancel,
    onLostPointerCapture: cancel,
    onClick(event: React.MouseEvent) {
      event.stopPropagation()
      const fromPointer = event.detail !== 0
      if (fromPointer && swallowClick.current) swallowClick.current = false
      else onLaunch(1)
    },
    onDragStart: (event: React.DragEvent) => event.preventDefault(),
  }

  return { button, handlers, view, pressed }
}
