import { tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import { frame } from '../frame.ts'
import { useHotkey } from '../use-hotkey.ts'

/** The own agent, always at hand; its ring tells that it works. */
export function YeltOrb() {
  const open = useStore(({ screen }) => screen === 'global-agent')
  const busy = frame.useOwnAgentBusy()
  const hotkey = useHotkey('command-bar')
  const hint = busy ? tip('Общий YeltoAgent работает — открыть чат') : tip('Общий YeltoAgent', hotkey)
  return (
    <button
      type="button"
      className={busy ? 'yelt-orb yelt-orb-busy' : 'yelt-orb'}
      aria-label="Открыть общий YeltoAgent"
      aria-pressed={open}
      data-yelt-orb
      {...hint}
      onClick={() => useStore.getState().openGlobalAgent()}
    />
  )
}
