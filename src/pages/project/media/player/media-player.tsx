import { type Ref, useEffect, useImperativeHandle, useRef } from 'react'
import { Icon } from '#pages/kit/icons'
import { useMoment } from '#pages/kit/ui'
import { Controls } from './controls.tsx'
import { type MediaFacts, type MediaPlayerHandle, usePlayback } from './use-playback.ts'
import './player.css'

/** How long the controls stay over a playing video after the pointer has come to rest. */
const AWAKE_MS = 2200

interface MediaPlayerProps {
  /** Another address needs another player: give it as the key too. */
  src: string
  path: string
  audio: boolean
  onFacts?(facts: MediaFacts): void
  onError(): void
  ref?: Ref<MediaPlayerHandle>
}

export function MediaPlayer({ src, path, audio, onFacts, onError, ref }: MediaPlayerProps) {
  const box = useRef<HTMLDivElement>(null)
  const media = useRef<HTMLVideoElement>(null)
  const playback = usePlayback({ path, audio, box, media, onFacts })
  const { playing, ended, loop, seeking, flash, handle, events } = playback
  const [awake, setAwake] = useMoment<true>(AWAKE_MS)

  useImperativeHandle(ref, () => handle)

  useEffect(() => {
    if (playing) setAwake(true)
  }, [playing, setAwake])

  return (
    <div
      ref={box}
      className={`media-player ${audio ? 'player-audio' : 'player-video'}`}
      tabIndex={-1}
      data-idle={(!audio && playing && !awake && !seeking) || undefined}
      onPointerMove={() => setAwake(true)}
      onPointerLeave={() => setAwake(undefined)}
    >
      <video
        ref={media}
        src={src}
        preload="metadata"
        loop={loop}
        hidden={audio}
        onClick={handle.toggle}
        onDoubleClick={handle.fullscreen}
        onError={onError}
        {...events}
      />
      {audio && (
        <button type="button" className="player-tile" aria-label={playing ? 'Пауза' : 'Играть'} onClick={handle.toggle}>
          <Icon name="sound" size={44} stroke={1} />
        </button>
      )}
      {!audio && !playing && (
        <button
          type="button"
          className="player-start"
          aria-label={ended ? 'Сначала' : 'Играть'}
          onClick={handle.toggle}
        >
          <Icon name="play" size={26} />
        </button>
      )}
      {flash && <output className="player-flash">{flash}</output>}
      <Controls playback={playback} src={src} audio={audio} />
    </div>
  )
}
