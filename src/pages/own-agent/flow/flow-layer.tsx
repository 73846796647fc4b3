import { useEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { startFeeds } from './feeds.ts'
import { type FlowPacket, useYeltFlow } from './packets.ts'
import { createTrack, type Elements, type Track } from './track.ts'
import './flow.css'

const PRUNE_MS = 250

/** Draws the packets over the whole window, and nothing while there are none. */
export function YeltFlowLayer() {
  const packets = useYeltFlow((flow) => flow.packets)
  const tracks = useRef(new Map<number, Track>())
  useEffect(startFeeds, [])

  const any = packets.length > 0
  useEffect(() => {
    if (!any) return
    let prunedAt = Date.now()
    let frame = requestAnimationFrame(function draw() {
      const now = Date.now()
      const shown = useYeltFlow.getState().packets.flatMap((packet) => {
        const track = tracks.current.get(packet.id)
        return track ? [{ track, measure: track.measure(packet, now) }] : []
      })
      for (const { track, measure } of shown) track.draw(measure)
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
  return createPortal(
    <div className="yelt-flow" aria-hidden>
      {packets.map((packet) => (
        <Packet key={packet.id} packet={packet} tracks={tracks.current} />
      ))}
    </div>,
    document.body,
  )
}

function Packet({ packet, tracks }: { packet: FlowPacket; tracks: Map<number, Track> }) {
  const { id, kind, ok, label } = packet
  const capsule = useRef<HTMLDivElement>(null)
  const drawing = useRef<SVGSVGElement>(null)
  const gradient = `yelt-flow-${id}`

  useEffect(() => {
    const part = <E extends Element>(name: string) => drawing.current!.querySelector<E>(`[data-part="${name}"]`)!
    const elements: Elements = {
      capsule: capsule.current!,
      line: part('line'),
      glow: part('glow'),
      ripple: part('ripple'),
      gradient: part('gradient'),
      frame: part<SVGRectElement>('frame') ?? undefined,
    }
    tracks.set(id, createTrack(elements))
    return () => void tracks.delete(id)
  }, [id, tracks])

  const failed = ok ? undefined : true
  return (
    <>
      <svg ref={drawing} data-kind={kind} data-failed={failed} aria-hidden>
        <defs>
          <linearGradient id={gradient} data-part="gradient" gradientUnits="userSpaceOnUse">
            <stop offset="0" className="yelt-flow-start" />
            <stop offset="1" className="yelt-flow-end" />
          </linearGradient>
        </defs>
        <path data-part="glow" />
        <path data-part="line" stroke={ok ? `url(#${gradient})` : undefined} />
        <circle data-part="ripple" />
        {kind === 'spawn' && <rect data-part="frame" rx="10" pathLength="1" />}
      </svg>
      <div ref={capsule} className="yelt-capsule" data-kind={kind} data-failed={failed}>
        {kind === 'prompt' && <i />}
        <span>{label}</span>
      </div>
    </>
  )
}
