import { tip } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { openYeltChat, useYeltChat, yeltBusy } from './store.ts'
import './team-entry.css'

/** Leads from the team back to the own agent. */
export function TeamEntry() {
  const active = useChromeStore(({ agentSurface }) => agentSurface === 'yelt')
  const busy = useYeltChat(yeltBusy)
  const doing = busy ? 'Работает…' : 'Задачи и управление приложением'
  return (
    <button
      type="button"
      className="sidebar-entry yelt-entry"
      aria-current={active}
      onClick={openYeltChat}
      {...tip(doing)}
    >
      <i className="yelt-orb" data-busy={busy || undefined} aria-hidden>
        🧭
      </i>
      <span>
        YeltoAgent
        <small>{doing}</small>
      </span>
    </button>
  )
}
