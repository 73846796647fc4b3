import { record } from '#pages/kit/system'
import { IconButton } from '#pages/kit/ui'
import { useHotkey } from '#pages/model/actions'
import { useSettingsStore } from '#pages/model/settings'
import './voice-control.css'
import { dictate, isBusy, pttToggle, speakCommand, usePushToTalk } from './push-to-talk/push-to-talk.ts'

/** In the window's head: speech for the active pane, or commands for the own agent. */
export function VoiceControl() {
  const commands = useSettingsStore(({ settings }) => settings.voiceCommandMode)
  const busy = usePushToTalk(isBusy)
  const hotkey = useHotkey('voice-ptt')

  function toggle() {
    if (busy) pttToggle()
    else if (commands) speakCommand()
    else dictate()
  }
  function switchMode() {
    useSettingsStore.getState().update({ voiceCommandMode: !commands })
    record('voice_mode_switched', { mode: commands ? 'dictation' : 'command' })
  }

  const start = commands ? 'Сказать команду YeltoAgent' : 'Диктовать в активную панель'
  return (
    <span className="voice-control">
      <IconButton
        icon={busy ? 'stop' : 'mic'}
        label={busy ? 'Закончить и вставить текст' : start}
        aria-label="Голосовой ввод"
        hotkey={commands ? undefined : hotkey}
        pressed={busy}
        onClick={toggle}
      />
      <IconButton
        // One sign for both, which the pressed state tells apart: the compass beside it opens YeltoAgent.
        icon="route"
        label={
          commands
            ? 'Голос слушает YeltoAgent. Переключить на панель'
            : 'Голос пишет в панель. Переключить на YeltoAgent'
        }
        aria-label="Команды голосом"
        pressed={commands}
        onClick={switchMode}
      />
    </span>
  )
}
