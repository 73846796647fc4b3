import { Button, IconButton, tip, useOpenOnRelease } from '#pages/kit/ui'
import { clock } from './clock.ts'
import { SPEEDS } from './prefs.ts'
import { TimeLine } from './time-line.tsx'
import type { Playback } from './use-playback.ts'

const STEPS = [
  { seconds: -5, text: '−5', title: 'Назад 5 с (←)' },
  { seconds: 5, text: '+5', title: 'Вперёд 5 с (→)' },
]

interface ControlsProps {
  playback: Playback
  src: string
  audio: boolean
}

export function Controls({ playback, src, audio }: ControlsProps) {
  const { playing, loop, time, duration, prefs, prefer, handle } = playback
  const speedOpening = useOpenOnRelease()
  const playLabel = playing ? 'Пауза' : 'Играть'
  const soundLabel = prefs.muted ? 'Включить звук' : 'Без звука'
  const volume = prefs.muted ? 0 : prefs.volume
  return (
    <div className="player-controls">
      <TimeLine playback={playback} previewSrc={audio ? undefined : src} />
      <div className="player-buttons">
        <IconButton
          icon={playing ? 'pause' : 'play'}
          label={playLabel}
          {...tip(`${playLabel} (Пробел)`)}
          onClick={handle.toggle}
        />
        {STEPS.map(({ seconds, text, title }) => (
          <Button
            key={text}
            kind="quiet"
            size="small"
            className="media-wide"
            {...tip(title)}
            onClick={() => handle.seekBy(seconds)}
          >
            {text}
          </Button>
        ))}
        <span className="player-time">
          {clock(time)} <span className="media-medium">/ {clock(duration)}</span>
        </span>
        <IconButton
          icon={volume === 0 ? 'sound-off' : 'sound'}
          label={soundLabel}
          {...tip(`${soundLabel} (M)`)}
          onClick={handle.mute}
        />
        <input
          type="range"
          className="player-volume media-wide"
          min={0}
          max={1}
          step={0.05}
          value={volume}
          aria-label="Громкость"
          {...tip(`Громкость ${Math.round(volume * 100)}% (↑/↓)`)}
          onChange={({ target }) => prefer({ volume: target.valueAsNumber, muted: false })}
        />
        <select
          className="player-speed media-medium"
          value={prefs.rate}
          aria-label="Скорость"
          {...tip('Скорость ([ и ])')}
          {...speedOpening}
          onChange={({ target }) => prefer({ rate: Number(target.value) })}
        >
          {SPEEDS.map((speed) => (
            <option key={speed} value={speed}>
              ×{speed}
            </option>
          ))}
        </select>
        <IconButton icon="loop" label="Повтор" pressed={loop} {...tip('Повтор (R)')} onClick={handle.loop} />
        {!audio && (
          <IconButton
            icon="fullscreen"
            label="Во весь экран"
            {...tip('Во весь экран (F)')}
            onClick={handle.fullscreen}
          />
        )}
      </div>
    </div>
  )
}
