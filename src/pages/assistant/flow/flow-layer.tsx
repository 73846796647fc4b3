import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { noteMotionAbove } from '#pages/programs/terminal'
import { startFeeds } from './feeds.ts'
import { type FlowPacket, useYeltFlow } from './packets.ts'
import { createTrack, type Elements, isMoving, PIECES, type Track } from './track.ts'
import './flow.css'

const PRUNE_MS = 250
const pieces = Array.from({ length: PIECES }, (_, place) => place)

/** Draws the packets over the whole window, and nothing while there are none. */
export function YeltFlowLayer() {
  const packets = useYeltFlow((flow) => flow.packets)
  const tracks = useRef(new Map<number, Track>())
  const layer = useRef<HTMLDivElement>(null)
  useEffect(startFeeds, [])
  useEffect(() => {
    const known = tracks.current
    for (const id of known.keys()) if (!packets.some((packet) => packet.id === id)) known.delete(id)
    for (const { id } of packets) if (!known.has(id)) known.set(id, createTrack(elementsOf(layer.current!, id)))
  }, [packets])

  const any = packets.length > 0
  useEffect(() => {
    if (!any) return
    let prunedAt = Date.now()
    // Without a graphics card they cost more than all else, and a capsule covers what its line lacks for one picture.
    let lines = false
    let frame = requestAnimationFrame(function draw() {
      const now = Date.now()
      const shown = useYeltFlow.getState().packets.flatMap((packet) => {
        const track = tracks.current.get(packet.id)
        return track ? [{ track, measure: track.measure(packet, now) }] : []
      })
      if (shown.some(({ measure }) => isMoving(measure))) noteMotionAbove()
      lines = !lines
      for (const { track, measure } of shown) track.draw(measure, lines)
      if (now - prunedAt > PRUNE_MS) {
        prunedAt = now
        // Packets that were held back are not over yet.
        const held = Math.max(0, ...shown.map(({ track }) => track.delay()))
        useYeltFlow.getState().prune(now - held)
      }
      frame = requestAnimationFrame(draw)
    })
    return () => cancelAnimationFrame(frame)
  }, [any])

  if (!any) return null
  const failed = ({ ok }: FlowPacket) => (ok ? undefined : true)
  return createPortal(
    <div ref={layer} className="yelt-flow" aria-hidden>
      {/* One drawing for all: each would be a layer of its own, as large as the window. */}
      <svg aria-hidden>
        {packets.map((packet) => (
          <g key={packet.id} data-packet={packet.id} data-kind={packet.kind} data-failed={failed(packet)}>
            <Drawing packet={packet} />
          </g>
        ))}
      </svg>
      {packets.map((packet) => (
        <div
          key={packet.id}
          className="yelt-capsule"
          data-packet={packet.id}
          data-kind={packet.kind}
          data-failed={failed(packet)}
        >
          {packet.kind === 'prompt' && <i />}
          <span>{packet.label}</span>
        </div>
      ))}
    </div>,
    document.body,
  )
}

function elementsOf(layer: HTMLElement, id: number): Elements {
  const parts = <E extends Element>(name: string) => [
    ...layer.querySelectorAll<E>(`g[data-packet="${id}"] [data-part="${name}"]`),
  ]
  return {
    capsule: layer.querySelector<HTMLElement>(`.yelt-capsule[data-packet="${id}"]`)!,
    line: parts<SVGGElement>('line')[0]!,
    pieces: parts<SVGPathElement>('piece'),
    glows: parts<SVGPathElement>('glow'),
    ripple: parts<SVGCircleElement>('ripple')[0]!,
    gradient: parts<SVGLinearGradientElement>('gradient')[0]!,
    frame: parts<SVGRectElement>('frame')[0],
  }
}

function Drawing({ packet: { id, kind, ok } }: { packet: FlowPacket }) {
  const gradient = `yelt-flow-${id}`
  return (
    <>
      <defs>
        <linearGradient id={gradient} data-part="gradient" gradientUnits="userSpaceOnUse">
          <stop offset="0" className="yelt-flow-start" />
          <stop offset="1" className="yelt-flow-end" />
        </linearGradient>
      </defs>
      <g data-part="line">
        {pieces.map((place) => (
          <path key={place} data-part="glow" />
        ))}
        {pieces.map((place) => (
          <path key={place} data-part="piece" stroke={ok ? `url(#${gradient})` : undefined} />
        ))}
      </g>
      <circle data-part="ripple" />
      {kind === 'spawn' && <rect data-part="frame" rx="10" pathLength="1" />}
    </>
  )
}
