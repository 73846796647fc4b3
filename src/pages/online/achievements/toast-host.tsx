import { useEffect, useState } from 'react'
import { isPressingKeys } from '#pages/kit/keyboard'
import { AIMED_CLICKS_ONLY, tip } from '#pages/kit/ui'
import { TIER_LABEL } from './tiers.ts'
import { freePlace, type ToastPlace } from './toast-place.ts'
import { TOAST_MS, type Toast, useToastStore } from './toasts.ts'
import './achievements.css'

/** How soon a toast notices that the user has begun to type, or has stopped. */
const LOOK_MS = 250

/** Shows while nobody types and there is room for it; only that counts as its time. */
function ToastItem({ toast: { key, ach } }: { toast: Toast }) {
  const { dismiss } = useToastStore.getState()
  const [place, setPlace] = useState<ToastPlace>()

  useEffect(() => {
    let left = TOAST_MS
    const look = () => {
      const free = isPressingKeys() ? undefined : freePlace()
      setPlace((now) => (now?.left === free?.left && now?.bottom === free?.bottom ? now : free))
      if (free) left -= LOOK_MS
      if (left < 0) dismiss(key)
    }
    const timer = setInterval(look, LOOK_MS)
    return () => clearInterval(timer)
  }, [key, dismiss])

  if (!place) return null
  return (
    <div className="ach-toast-place" style={place} role="status" {...AIMED_CLICKS_ONLY}>
      <button type="button" className="ach-toast" data-tier={ach.tier} {...tip('Скрыть')} onClick={() => dismiss(key)}>
        <span className="ach-icon">{ach.icon}</span>
        <span className="ach-text">
          <small>🏆 Достижение · {TIER_LABEL[ach.tier]}</small>
          <b className="ui-label">{ach.title}</b>
          <span className="ach-toast-line ui-clamp">{ach.flavor || ach.description}</span>
        </span>
      </button>
    </div>
  )
}

/** One after the other. */
export function ToastHost() {
  const toast = useToastStore(({ toasts }) => toasts[0])
  return toast && <ToastItem key={toast.key} toast={toast} />
}
