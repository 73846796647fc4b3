import { useEffect, useEffectEvent, useState } from 'react'
import { comboFromEvent, comboFromMouse, consume, formatCombo, setHotkeyCapture } from '#pages/kit/hotkeys'
import { Button, tip } from '#pages/kit/ui'

const LEFT_BUTTON = 0
/** Without them nobody could move to a button and press it, not even here to take the combination back. */
const PRESSES_BUTTONS = /^(?:Shift\+)?(?:Tab|Enter|Space)$/

interface HotkeyCaptureProps {
  /** What the combination is for. */
  label: string
  combo: string
  /** The empty text switches the action off. */
  onChange(combo: string): void
  /** The combination has another action already. */
  clash: boolean
  keyboardOnly?: boolean
  onNote(note: string): void
}

/** Shows a combination and records another one. */
export function HotkeyCapture({ label, combo, onChange, clash, keyboardOnly, onNote }: HotkeyCaptureProps) {
  const [recording, setRecording] = useState(false)

  function finish(recorded: string) {
    onNote('')
    setRecording(false)
    onChange(recorded)
  }

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Escape') setRecording(false)
    else if (event.key === 'Backspace' || event.key === 'Delete') finish('')
    else {
      const pressed = comboFromEvent(event)
      if (PRESSES_BUTTONS.test(pressed)) {
        onNote('Tab, Enter и пробел нужны самим кнопкам: добавьте Ctrl или Alt.')
        setRecording(false)
      } else if (pressed) finish(pressed)
    }
  })

  const onMouseDown = useEffectEvent((event: MouseEvent) => {
    const pressed = comboFromMouse(event)
    if (keyboardOnly) {
      onNote('Глобальный хоткей ОС умеет только клавиатуру.')
      setRecording(false)
    } else if (pressed) finish(pressed)
    else onNote('Правую кнопку мыши приложение не отдаёт — ею вызывают меню.')
  })

  useEffect(() => {
    if (!recording) return
    const ending = new AbortController()
    const options = { capture: true, signal: ending.signal }
    const onKey = (event: KeyboardEvent) => {
      consume(event)
      // The Enter that began the recording may still be held.
      if (!event.repeat) onKeyDown(event)
    }
    const onMouse = (event: MouseEvent) => {
      // A click on the button itself ends the recording.
      if (event.button === LEFT_BUTTON) return
      consume(event)
      onMouseDown(event)
    }
    setHotkeyCapture(true)
    addEventListener('keydown', onKey, options)
    addEventListener('mousedown', onMouse, options)
    addEventListener('contextmenu', consume, options)
    return () => {
      ending.abort()
      setHotkeyCapture(false)
    }
  }, [recording])

  return (
    <Button
      className="hotkey-capture"
      aria-label={`${label}: ${formatCombo(combo) || 'не назначено'}`}
      data-recording={recording || undefined}
      data-clash={clash || undefined}
      onClick={() => setRecording(!recording)}
      {...tip(
        recording
          ? 'Нажмите клавишу или кнопку мыши. Esc — отмена, Backspace — выключить действие'
          : 'Нажмите, чтобы назначить комбинацию',
      )}
      onBlur={() => setRecording(false)}
    >
      {recording ? 'Нажмите сочетание…' : formatCombo(combo) || 'не назначено'}
    </Button>
  )
}
