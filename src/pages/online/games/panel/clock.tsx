import { useEffect, useRef, useState } from 'react'
import { twoDigits } from '#shared/base'
import { inOneWindow } from '../play/index.ts'
import { playSound } from '../sounds/index.ts'
import './clock.css'

interface ClockProps {
  /** What was left at the moment `at`. */
  ms: number
  running: boolean
  at: number
  /** Once for each pair of `at` and `ms`. */
  onZero(): void
  /** The clock is the user's own. */
  mine?: boolean
}

const TICK_MS = 100
const LOW_MS = 20_000
const TENTHS_MS = 10_000

export function clockText(ms: number): string {
  if (ms < TENTHS_MS) return (ms / 1000).toFixed(1)
  const seconds = Math.ceil(ms / 1000)
  const parts = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60, seconds % 60]
  const [first, ...others] = parts[0] ? parts : parts.slice(1)
  return [first, ...others.map(twoDigits)].join(':')
}

/** The countdown of one player. */
export function Clock({ ms, running, at, onZero, mine }: ClockProps) {
  const [now, setNow] = useState(Date.now)
  const left = running ? Math.max(0, ms - Math.max(0, now - at)) : ms
  const told = useRef({ zero: '', low: '' })

  useEffect(() => {
    if (!running) return
    const tick = () => setNow(Date.now())
    tick()
    const timer = setInterval(tick, TICK_MS)
    return () => clearInterval(timer)
  }, [running])

  useEffect(() => {
    const reading = `${at} ${ms}`
    const tell = (what: 'zero' | 'low', act: () => void) => {
      if (told.current[what] === reading) return
      told.current[what] = reading
      // The same clock may be shown in several places.
      inOneWindow(`${what} ${ms}`, act)
    }
    if (!running) return
    if (left === 0) tell('zero', onZero)
    else if (mine && left < TENTHS_MS) tell('low', () => playSound('low'))
  })

  const text = clockText(left)
  return (
    <span
      className="game-clock"
      role="timer"
      aria-label={`Осталось ${text}`}
      data-run={running || undefined}
      data-low={left < LOW_MS || undefined}
      data-zero={left === 0 || undefined}
    >
      {text}
    </span>
  )
}
