import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { tip } from '#pages/kit/ui'
import { MODES, stepMode, type UiMode, useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import './attention.css'

function nextMode(key: string, mode: UiMode): UiMode | undefined {
  if (key === 'ArrowRight' || key === 'ArrowDown') return stepMode(mode, 1)
  if (key === 'ArrowLeft' || key === 'ArrowUp') return stepMode(mode, -1)
  if (key === 'Home') return MODES[0]?.id
  if (key === 'End') return MODES.at(-1)?.id
  return undefined
}

/** The three modes of the main window. */
export function ModeSwitch() {
  const mode = useChromeStore((state) => state.mode)
  const settings = useSettingsStore((state) => state.settings)
  const group = useRef<HTMLDivElement>(null)
  const marker = useRef<HTMLSpanElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the marker lies under the button of the mode
  useLayoutEffect(() => {
    const place = (): void => {
      const button = group.current?.querySelector<HTMLElement>('[aria-checked="true"]')
      if (!button || !marker.current) return
      marker.current.style.width = `${button.offsetWidth}px`
      marker.current.style.transform = `translateX(${button.offsetLeft}px)`
    }
    place()
    if (!group.current) return
    const sizes = new ResizeObserver(place)
    sizes.observe(group.current)
    return () => sizes.disconnect()
  }, [mode])

  function onKeyDown(event: KeyboardEvent) {
    const next = nextMode(event.key, mode)
    if (!next) return
    event.preventDefault()
    useChromeStore.getState().setMode(next)
    group.current?.querySelector<HTMLElement>(`[data-mode="${next}"]`)?.focus()
  }

  return (
    <div ref={group} className="mode-switch" role="radiogroup" aria-label="Режим окна" onKeyDown={onKeyDown}>
      <span ref={marker} className="mode-marker" />
      {MODES.map(({ id, label, hint, action }) => {
        const combo = formatCombo(hotkeyFor(settings, action))
        return (
          // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not a form
          <button
            key={id}
            type="button"
            role="radio"
            data-mode={id}
            aria-checked={id === mode}
            tabIndex={id === mode ? 0 : -1}
            onClick={() => useChromeStore.getState().setMode(id)}
            {...tip(combo ? `${hint} (${combo})` : hint)}
          >
            {label}
          </button>
        )
      })}
    </div>
  )
}
