import { type PointerEvent, useEffect, useRef } from 'react'
import { tip } from '#pages/kit/ui'
import { beginGesture } from '#pages/model/layout'
import { useSettingsStore } from '#pages/model/settings'

const MIN_WIDTH = 56
const MAX_WIDTH = 600
const KEY_STEP = 16

const clamp = (width: number): number => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, Math.round(width)))
const savedWidth = (): number => useSettingsStore.getState().settings.sidebarWidth
const save = (sidebarWidth: number) => {
  if (sidebarWidth !== savedWidth()) useSettingsStore.getState().update({ sidebarWidth })
}

/** The handle at the sidebar's edge. */
export function SidebarResizer() {
  const endDrag = useRef<() => void>(undefined)
  const width = useSettingsStore(({ settings }) => settings.sidebarWidth)
  useEffect(() => () => endDrag.current?.(), [])

  function start({ currentTarget, clientX, button }: PointerEvent) {
    const frame = currentTarget.closest<HTMLElement>('.page-frame')
    if (button !== 0 || !frame) return
    const from = savedWidth()
    let now = from
    document.documentElement.classList.add('resizing-columns')
    endDrag.current = beginGesture(
      (move) => {
        now = clamp(from + move.clientX - clientX)
        // Sets the style directly: React re-renders only when the drag ends.
        frame.style.setProperty('--sidebar-w', `${now}px`)
      },
      () => {
        document.documentElement.classList.remove('resizing-columns')
        save(now)
      },
    )
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved
    <div
      className="sidebar-resizer"
      role="separator"
      aria-orientation="vertical"
      aria-label="Ширина панели"
      aria-valuemin={MIN_WIDTH}
      aria-valuemax={MAX_WIDTH}
      aria-valuenow={width}
      tabIndex={0}
      {...tip('Потяните, чтобы изменить ширину панели')}
      onPointerDownCapture={start}
      // The terminal keeps the keyboard.
      onMouseDown={(event) => event.preventDefault()}
      onKeyDown={({ key }) => {
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[key]
        if (step) save(clamp(savedWidth() + step))
      }}
    />
  )
}
