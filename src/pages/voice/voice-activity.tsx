import { Spinner } from '#pages/kit/ui'
import './voice-activity.css'

const BARS = [0.5, 0.8, 1, 0.7, 0.45]
/** Ordinary speech fills the bars; whispering still moves them. */
const FULL = 0.12

/** How loud the microphone hears. */
export function LevelBars({ level }: { level: number }) {
  const height = Math.min(1, Math.sqrt(level / FULL))
  return (
    <span className="voice-level" aria-hidden>
      {BARS.map((share) => (
        <span key={share} style={{ transform: `scaleY(${Math.max(0.15, share * height)})` }} />
      ))}
    </span>
  )
}

export type VoiceState = 'off' | 'connecting' | 'listening'

interface VoiceActivityProps {
  level: number
  state: VoiceState
  /** Something was said whose text is still to come. */
  processing: boolean
}

const textOf = ({ state, processing }: VoiceActivityProps): string => {
  if (processing) return 'Распознаю…'
  return state === 'connecting' ? 'Подключаюсь…' : 'Говорите…'
}

/** Shows that dictation goes on. */
export const VoiceActivity = (props: VoiceActivityProps) => (
  <p className="voice-activity" role="status">
    {props.processing || props.state === 'connecting' ? <Spinner /> : <LevelBars level={props.level} />}
    {textOf(props)}
  </p>
)
