import { type PointerEvent, useRef, useState } from 'react'
import { clamp } from '#shared/base'
import { clock } from './clock.ts'
import { createPreviewSeeker, drawPreview, PREVIEW_WIDTH } from './preview-frames.ts'
import type { Playback } from './use-playback.ts'

/** From an end of the line to the centre of the tip, which so stays over the line. */
const TIP_INSET = PREVIEW_WIDTH / 2 + 4

const percent = (fraction: number): string => `${clamp(fraction || 0, 0, 1) * 100}%`

interface TimeLineProps {
  playback: Playback
  /** The address of the video whose frames the tip shows. */
  previewSrc?: string
}

export function TimeLine({ playback, previewSrc }: TimeLineProps) {
  const { time, duration, buffered, seeking, setSeeking, handle } = playback
  const [place, setPlace] = useState<{ x: number; time: number }>()
  const [seeker] = useState(createPreviewSeeker)
  const copy = useRef<HTMLVideoElement>(null)
  const canvas = useRef<HTMLCanvasElement>(null)

  function follow({ clientX, currentTarget }: PointerEvent, seeks: boolean) {
    const { left, width } = currentTarget.getBoundingClientRect()
    const fraction = width > 0 ? clamp((clientX - left) / width, 0, 1) : 0
    setPlace({ x: clamp(clientX - left, TIP_INSET, Math.max(TIP_INSET, width - TIP_INSET)), time: fraction * duration })
    if (copy.current) seeker.request(copy.current, fraction * duration || 0)
    if (seeks) handle.seekFrac(fraction)
  }

  return (
    <div
      className="player-line"
      data-seeking={seeking || undefined}
      onPointerDown={(event) => {
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        setSeeking(true)
        follow(event, true)
      }}
      onPointerMove={(event) => follow(event, seeking)}
      onPointerUp={() => setSeeking(false)}
      onPointerCancel={() => setSeeking(false)}
      // A captured pointer leaves only once it is released.
      onPointerLeave={() => setPlace(undefined)}
    >
      <div className="player-track">
        <div className="player-buffered" style={{ width: percent(buffered) }} />
        <div className="player-played" style={{ width: percent(time / duration) }} />
      </div>
      {place && duration > 0 && (
        <div className="player-tip" style={{ left: place.x }}>
          {previewSrc && <canvas ref={canvas} width={PREVIEW_WIDTH} height={0} />}
          {clock(place.time)}
        </div>
      )}
      {previewSrc && (
        <video
          ref={copy}
          src={previewSrc}
          preload="metadata"
          muted
          hidden
          onSeeked={({ currentTarget }) => {
            drawPreview(currentTarget, canvas.current)
            seeker.arrived(currentTarget)
          }}
        />
      )}
    </div>
  )
}
