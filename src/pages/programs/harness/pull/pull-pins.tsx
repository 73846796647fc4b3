import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { lineHeight, METER } from './meter.tsx'
import { type PullGroup, useAgentPullQueue } from './queue.ts'

const EDGE = 8
/** The readout with its icon, and air beside it. */
const PIN_ROOM = 60
const TYPING = '.xterm, input, textarea, [contenteditable]:not([contenteditable="false"])'

/** One meter for each anchor: where its last group was pinned, with the count of all. */
interface Pin {
  last: PullGroup
  sum: number
}

function pinsOf(groups: readonly PullGroup[]): Pin[] {
  const pins = new Map<string, Pin>()
  for (const last of groups) pins.set(last.anchor, { last, sum: (pins.get(last.anchor)?.sum ?? 0) + last.count })
  return [...pins.values()]
}

function useWindowSize() {
  const [size, setSize] = useState({ width: innerWidth, height: innerHeight })
  useEffect(() => {
    const measure = () => setSize({ width: innerWidth, height: innerHeight })
    addEventListener('resize', measure)
    return () => removeEventListener('resize', measure)
  }, [])
  return size
}

/** The agents that a workspace has in its queue, where the user left them. */
export function AgentPullPins({ workspaceId }: { workspaceId: string }) {
  const queue = useAgentPullQueue((store) => store.groups)
  const groups = queue.filter((group) => group.workspaceId === workspaceId)
  const size = useWindowSize()

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const typing = event.target instanceof Element && event.target.closest(TYPING)
    if (event.key !== 'Escape' || groups.length === 0 || typing) return
    event.preventDefault()
    event.stopImmediatePropagation()
    useAgentPullQueue.getState().clear(workspaceId)
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    addEventListener('keydown', listener, true)
    return () => removeEventListener('keydown', listener, true)
  }, [])

  return createPortal(
    pinsOf(groups).map((pin) => <PinnedMeter key={pin.last.anchor} pin={pin} size={size} />),
    document.body,
  )
}

function PinnedMeter({ pin: { last, sum }, size }: { pin: Pin; size: { width: number; height: number } }) {
  const { agent, anchor, workspaceId, count } = last
  const top = Math.min(last.top, size.height - METER.foot)
  const left = Math.max(EDGE, Math.min(last.left, size.width - PIN_ROOM))
  return (
    <div className="pull-meter pull-pin" style={{ top, left }}>
      <i style={{ height: lineHeight(count, top, size.height) }} />
      <button
        type="button"
        aria-label={`Убрать ${sum} ${agent} из очереди`}
        {...tip(`${HARNESS_CAPS[agent].short}: ${sum} · Убрать из очереди`)}
        onClick={(event) => {
          event.stopPropagation()
          useAgentPullQueue.getState().removeAnchor(workspaceId, anchor)
        }}
      >
        <Icon name={agent} size={12} />
        {sum}
      </button>
    </div>
  )
}
