import { IconButton, tip } from '#pages/kit/ui'
import { LevelBars } from '../voice-activity.tsx'
import { pttCancel, usePushToTalk } from './push-to-talk.ts'
import './overlay.css'

const PLACEHOLDERS = {
  starting: 'Подключаюсь к распознаванию…',
  flushing: 'Дослушиваю…',
  listening: 'Говорите…',
} as const

/** What is being dictated, and where it will go. */
export function PttOverlay() {
  const { phase } = usePushToTalk()
  return phase !== 'idle' && <Overlay />
}

function Overlay() {
  const { phase, target, committed, partial, level, error } = usePushToTalk()
  if (phase === 'idle') return null
  return (
    <div className="ptt" role={phase === 'error' ? 'alert' : 'status'} data-phase={phase}>
      <strong>Голос</strong>
      {phase === 'listening' && <LevelBars level={level} />}
      {phase === 'error' ? (
        <p>{error}</p>
      ) : (
        <p>
          {committed} <span>{partial || (!committed && PLACEHOLDERS[phase])}</span>
        </p>
      )}
      {target && <small {...tip(`Текст встанет в панель «${target.title}»`)}>→ {target.title}</small>}
      <IconButton icon="close" label="Отменить (Esc)" aria-label="Отменить голосовой ввод" onClick={pttCancel} />
    </div>
  )
}
