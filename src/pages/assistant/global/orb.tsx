import { tip } from '#pages/kit/ui'
import { runAction, useHotkey } from '#pages/model/actions'
import { usePage } from '#pages/model/parts'
import { useStore } from '#pages/model/workspaces'
import { isAtWork, useGlobalAgentStore } from './store.ts'
import './global.css'

/** The own agent in the title bar of every window. */
export function YeltOrb() {
  const page = usePage()
  const open = useStore(({ screen }) => screen === 'global-agent')
  const busy = useGlobalAgentStore(({ chats, busy }) => chats.some((chat) => isAtWork(chat, busy)))
  const hotkey = useHotkey('command-bar')
  return (
    <button
      type="button"
      className="yelt-title-orb"
      aria-label="Открыть общий YeltoAgent"
      aria-pressed={open}
      data-busy={busy || undefined}
      onClick={() => runAction(page, 'command-bar')}
      {...(busy ? tip('Общий YeltoAgent работает — открыть чат') : tip('Общий YeltoAgent', hotkey))}
    />
  )
}
