import { useCallback, useEffect, useRef, useState } from 'react'
import type { Place, PressKind } from '../input/pointer.ts'
import type { AgentMark, PressMark, Trail } from './marks.tsx'

const AGENT_MS = 1500
const PRESS_MS = 700
const LONG_PRESS_MS = 1100
const MOST_PRESSES = 5
const TRAIL_FADE_MS = 450

/** Keeps each thing for its time. */
function useFading<T extends { key: number }>(most: number) {
  const [list, setList] = useState<readonly T[]>([])
  const timers = useRef(new Set<ReturnType<typeof setTimeout>>())
  const count = useRef(0)
  useEffect(() => {
    const running = timers.current
    return () => running.forEach(clearTimeout)
  }, [])
  const add = useCallback(
    (mark: Omit<T, 'key'>, ms: number) => {
      const key = ++count.current
      setList((shown) => [...shown, { ...mark, key } as T].slice(-most))
      const timer = setTimeout(() => {
        timers.current.delete(timer)
        setList((shown) => shown.filter((each) => each.key !== key))
      }, ms)
      timers.current.add(timer)
    },
    [most],
  )
  return [list, add] as const
}

/** The marks over one phone's picture. */
export function useMarks(phoneId: string) {
  const [presses, addPress] = useFading<PressMark>(MOST_PRESSES)
  const [agent, addAgentMark] = useFading<AgentMark>(Number.POSITIVE_INFINITY)
  const [trail, setTrail] = useState<Trail>()

  useEffect(
    () => yelto.onPhoneAgentTouch((touch) => touch.deviceId === phoneId && addAgentMark(touch, AGENT_MS)),
    [phoneId, addAgentMark],
  )
  useEffect(() => {
    if (!trail?.over) return
    const timer = setTimeout(setTrail, TRAIL_FADE_MS, undefined)
    return () => clearTimeout(timer)
  }, [trail])

  const onPress = useCallback(
    (kind: PressKind, { x, y }: Place) => addPress({ kind, x, y }, kind === 'long' ? LONG_PRESS_MS : PRESS_MS),
    [addPress],
  )
  const onTrail = useCallback((points: readonly Place[], over: boolean) => setTrail({ points, over }), [])
  return { marks: { presses, agent, trail }, onPress, onTrail }
}
