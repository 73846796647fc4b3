import { useEffect, useRef, useState } from 'react'
import { knows, ofWindow } from '#pages/kit/system'
import { lazyView } from '#pages/kit/ui'
import { followTasks, useBoard } from './board-store.ts'

const Board = lazyView(async () => (await import('./board.tsx')).Board)

/** Keeps the height of the last time until the tasks are there: what stands below must not move away from the pointer. */
function Place() {
  const loaded = useBoard((board) => board.loaded)
  const element = useRef<HTMLDivElement>(null)
  const [minHeight] = useState(() => Number(ofWindow.read('yelto.taskBoardHeight')))

  // The tasks are read while the board itself is still loading.
  useEffect(followTasks, [])
  useEffect(() => {
    const place = element.current
    if (!loaded || !place) return
    const sizes = new ResizeObserver(() => ofWindow.write('yelto.taskBoardHeight', String(place.offsetHeight)))
    sizes.observe(place)
    return () => sizes.disconnect()
  }, [loaded])

  return (
    <div ref={element} style={loaded ? undefined : { minHeight }}>
      <Board />
    </div>
  )
}

export const TaskBoard = () => (knows('tasksList') ? <Place /> : null)
