import { useReducer } from 'react'
import { IconButton, tip } from '#pages/kit/ui'
import { playSound, setSoundOn, soundOn } from '../sounds/index.ts'

interface NavigationProps {
  ply: number
  /** How many moves were played. */
  last: number
  onPly(ply: number): void
  onFlip?(): void
}

function SoundSwitch() {
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const on = soundOn()
  function toggle() {
    setSoundOn(!on)
    if (!on) playSound('move')
    redraw()
  }
  return (
    <IconButton
      icon={on ? 'sound' : 'sound-off'}
      label="Звук"
      pressed={on}
      onClick={toggle}
      {...tip(on ? 'Выключить звук ходов' : 'Включить звук ходов')}
    />
  )
}

export function Navigation({ ply, last, onPly, onFlip }: NavigationProps) {
  const atStart = ply <= 0
  const atEnd = ply >= last
  return (
    <div className="game-navigation">
      <IconButton
        icon="to-start"
        label="К началу"
        disabled={atStart}
        onClick={() => onPly(0)}
        {...tip('К началу (Home)')}
      />
      <IconButton
        icon="step-back"
        label="Ход назад"
        disabled={atStart}
        onClick={() => onPly(ply - 1)}
        {...tip('Ход назад (←)')}
      />
      <IconButton
        icon="step-forward"
        label="Ход вперёд"
        disabled={atEnd}
        onClick={() => onPly(ply + 1)}
        {...tip('Ход вперёд (→)')}
      />
      <IconButton
        icon="to-end"
        label="К текущей позиции"
        className={atEnd ? '' : 'game-behind'}
        disabled={atEnd}
        onClick={() => onPly(last)}
        {...tip('К текущей позиции (End)')}
      />
      <span />
      {onFlip && <IconButton icon="flip" label="Перевернуть доску" onClick={onFlip} />}
      <SoundSwitch />
    </div>
  )
}
