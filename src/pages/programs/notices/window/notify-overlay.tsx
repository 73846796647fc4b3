import { type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { applyUiTheme, getTheme } from '#pages/kit/themes'
import { AIMED_CLICKS_ONLY, watchPointer } from '#pages/kit/ui'
import { followSettings, useSettingsStore } from '#pages/model/settings'
import { clampInt } from '#shared/programs/settings'
import { NoticeCard } from './notice-card.tsx'
import { cardsInSight, useNotices } from './notices.ts'
import './notices.css'

const EXPIRY_TICK_MS = 500

interface Size {
  width: number
  textHeight: number
}

/** The root of the notice window: a stack of cards, which the window follows in size. */
export function NotifyOverlay() {
  useEffect(followSettings, [])
  useEffect(watchPointer, [])
  useEffect(() => yelto.onNotifyAdd(useNotices.getState().add), [])
  useEffect(() => yelto.onNotifyDrop(useNotices.getState().drop), [])
  const cards = useNotices((store) => store.cards)
  const inSight = useNotices(useShallow(cardsInSight))
  const stack = useRef<HTMLElement>(null)
  const { size, startStretch } = useSize()
  useTheme()
  const hover = useExpiry()
  useSizeReport(stack, size)
  return (
    // Where a click has taken a card away, the second one of a double click would meet the next.
    <main ref={stack} className="notice-stack" {...hover} {...AIMED_CLICKS_ONLY}>
      {inSight.length < cards.length && <p className="notice-more">и ещё {cards.length - inSight.length}</p>}
      {inSight.map((notice) => (
        <NoticeCard key={notice.id} notice={notice} textHeight={size.textHeight} onStretch={startStretch} />
      ))}
    </main>
  )
}

function useTheme(): void {
  const themeId = useSettingsStore(({ settings }) => settings.themeId)
  useEffect(() => applyUiTheme(getTheme(themeId)), [themeId])
}

/** The size that the user gave the cards, and the gesture that changes it. */
function useSize() {
  const { notifyWidth, notifyTextHeight } = useSettingsStore(({ settings }) => settings)
  const [dragged, setDragged] = useState<Size>()
  useEffect(() => {
    // The cards show all the same, in the size that they have by themselves.
    useSettingsStore
      .getState()
      .load()
      .catch((error) => console.error('[notices]', error))
  }, [])

  const size = dragged ?? { width: notifyWidth, textHeight: notifyTextHeight }
  const startStretch = ({ screenX, screenY, pointerId, currentTarget }: PointerEvent) => {
    currentTarget.setPointerCapture(pointerId)
    let last = size
    // The window grows away from its lower right corner, so only places on the screen can be compared.
    const move = (event: globalThis.PointerEvent) => {
      last = {
        width: clampInt(size.width + screenX - event.screenX, 320, 900, size.width),
        textHeight: clampInt(size.textHeight + screenY - event.screenY, 80, 700, size.textHeight),
      }
      setDragged(last)
    }
    const end = () => {
      removeEventListener('pointermove', move)
      removeEventListener('pointerup', end)
      removeEventListener('pointercancel', end)
      setDragged(undefined)
      const { update, flush } = useSettingsStore.getState()
      update({ notifyWidth: last.width, notifyTextHeight: last.textHeight })
      flush().catch((error) => console.error('[notices]', error))
    }
    addEventListener('pointermove', move)
    addEventListener('pointerup', end)
    addEventListener('pointercancel', end)
  }
  return { size, startStretch }
}

/** Cards go after a while, but not from under the pointer. */
function useExpiry() {
  const expires = useNotices(({ cards, expandedId }) => cards.some(({ id, sticky }) => !sticky && id !== expandedId))
  const empty = useNotices(({ cards }) => cards.length === 0)
  const hovered = useRef(false)
  useEffect(() => {
    // A removed stack of cards fires no pointer-leave event.
    if (empty) hovered.current = false
  }, [empty])
  useEffect(() => {
    if (!expires) return
    const tick = () => hovered.current || useNotices.getState().expire(Date.now())
    const timer = setInterval(tick, EXPIRY_TICK_MS)
    return () => clearInterval(timer)
  }, [expires])
  return {
    onPointerEnter: () => {
      hovered.current = true
    },
    onPointerLeave: () => {
      hovered.current = false
    },
  }
}

function useSizeReport(stack: React.RefObject<HTMLElement | null>, { width, textHeight }: Size): void {
  const cards = useNotices((store) => store.cards)
  const expandedId = useNotices((store) => store.expandedId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them changes how high the stack is
  useLayoutEffect(() => {
    const element = stack.current
    if (!element) return
    const report = () => {
      const height = Math.max(element.scrollHeight, Math.ceil(element.getBoundingClientRect().height))
      yelto.notifyResize(cards.length > 0 ? height : 0, width)
    }
    report()
    const observer = new ResizeObserver(report)
    observer.observe(element)
    return () => observer.disconnect()
  }, [cards, expandedId, width, textHeight])
}
