import { useEffect } from 'react'
import { tip } from '#pages/kit/ui'
import { TIER_LABEL } from './tiers.ts'
import { TOAST_MS, type Toast, useToastStore } from './toasts.ts'
import './achievements.css'

function ToastItem({ toast: { key, ach } }: { toast: Toast }) {
  const { dismiss } = useToastStore.getState()
  useEffect(() => {
    const timer = setTimeout(dismiss, TOAST_MS, key)
    return () => clearTimeout(timer)
  }, [key, dismiss])
  return (
    <div role="status">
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

export function ToastHost() {
  const toasts = useToastStore((store) => store.toasts)
  if (toasts.length === 0) return null
  return (
    <div className="ach-toasts">
      {toasts.map((toast) => (
        <ToastItem key={toast.key} toast={toast} />
      ))}
    </div>
  )
}
