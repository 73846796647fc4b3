import { useEffect, useId, useRef, useState } from 'react'
import { create } from 'zustand'
import { areaCovers, useOverlayStore } from '#pages/kit/ui'
import { dropBrowserState, useBrowserState } from '#pages/model/browser'
import { scrollerOf, visibleStrip } from './strip.ts'

/** The one browser pane of all previews. No workspace has it, and it lives on in the main process. */
const WEB_PANE = 'agent-queue-web'
/** A hole may also be moved by what stands above it. */
const MEASURE_MS = 400

/** The previews on the screen. The newest has the pane, and gives it back to the one before. */
const usePreviews = create<{ ids: readonly string[] }>()(() => ({ ids: [] }))

function useHolder(): boolean {
  const id = useId()
  useEffect(() => {
    usePreviews.setState(({ ids }) => ({ ids: [...ids, id] }))
    return () => usePreviews.setState(({ ids }) => ({ ids: ids.filter((other) => other !== id) }))
  }, [id])
  return usePreviews(({ ids }) => ids.at(-1) === id)
}

/** Keeps the page over its hole until the returned function is called. */
function followHole(hole: Element, onShown: (shown: boolean) => void): () => void {
  let frame = 0
  let lastKey = ''

  function place() {
    frame = 0
    const isCovered = document.hidden || useOverlayStore.getState().count > 0
    const strip = isCovered ? undefined : visibleStrip(hole.getBoundingClientRect(), scrollerOf(hole))
    const isShown = strip !== undefined && !areaCovers(new DOMRect(strip.x, strip.y, strip.width, strip.height))
    const key = isShown ? Object.values(strip).join() : 'off'
    if (key === lastKey) return
    lastKey = key
    if (isShown) yelto.browserSetBounds(WEB_PANE, strip)
    yelto.browserSetVisible(WEB_PANE, isShown)
    onShown(isShown)
  }
  const schedule = () => {
    frame ||= requestAnimationFrame(place)
  }

  const listening = new AbortController()
  const options = { capture: true, passive: true, signal: listening.signal }
  for (const type of ['scroll', 'resize']) addEventListener(type, schedule, options)
  const timer = setInterval(schedule, MEASURE_MS)
  const sizes = new ResizeObserver(schedule)
  sizes.observe(hole)
  // A menu must not wait behind the page.
  const endOverlays = useOverlayStore.subscribe(place)
  schedule()
  return () => {
    cancelAnimationFrame(frame)
    listening.abort()
    clearInterval(timer)
    sizes.disconnect()
    endOverlays()
  }
}

/** A place in the panel over which the main process lays a real web page. */
export function LiveWeb({ address, reloads }: { address: string; reloads: number }) {
  const hole = useRef<HTMLDivElement>(null)
  const holds = useHolder()
  const [shown, setShown] = useState(false)
  const { error } = useBrowserState(WEB_PANE)

  const first = useRef(address)
  useEffect(() => {
    if (!holds || !hole.current) return
    yelto.browserAttach(WEB_PANE, { tabs: [{ url: first.current }], activeIndex: 0 })
    const end = followHole(hole.current, setShown)
    return () => {
      end()
      setShown(false)
      yelto.browserSetVisible(WEB_PANE, false)
      yelto.browserDetach(WEB_PANE)
      dropBrowserState(WEB_PANE)
    }
  }, [holds])
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload loads the same address again
  useEffect(() => {
    // The user may be typing his answer.
    if (holds) yelto.browserNavigate(WEB_PANE, address, false)
  }, [holds, address, reloads])

  return (
    <div ref={hole} className="queue-hole">
      {error && <p>Страница не открылась: {error.description || `ошибка ${error.code}`}</p>}
      {!error && !shown && <p>страница покажется здесь, когда блок будет на экране</p>}
    </div>
  )
}
