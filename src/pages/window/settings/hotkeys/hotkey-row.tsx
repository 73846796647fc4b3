import { useState } from 'react'
import { hasCommandModifier, isMouseCombo } from '#pages/kit/hotkeys'
import { isMacPlatform } from '#pages/kit/system'
import { IconButton } from '#pages/kit/ui'
import { HotkeyCapture } from './hotkey-capture.tsx'

interface HotkeyRowProps {
  label: string
  hint: string
  combo: string
  onChange(combo: string): void
  onReset?(): void
  /** The user chose the combination. */
  custom?: boolean
  /** The other action that has the combination. */
  clash?: string
  keyboardOnly?: boolean
}

export function HotkeyRow({ label, hint, combo, onChange, onReset, custom, clash, keyboardOnly }: HotkeyRowProps) {
  const [note, setNote] = useState('')
  const disturbsTyping = combo !== '' && !isMouseCombo(combo) && !hasCommandModifier(combo)
  return (
    <div className="hotkey-row">
      <div className="hotkey-text">
        <span>{label}</span>
        <small>{hint}</small>
        {clash ? (
          <small className="settings-fail">Та же комбинация у «{clash}» — сработает только одно действие.</small>
        ) : (
          disturbsTyping && (
            <small className="settings-warn">
              Без {isMacPlatform() ? '⌘/⌃/⌥' : 'Ctrl/Alt'} комбинация будет мешать вводу в терминал.
            </small>
          )
        )}
        {note && <small className="settings-warn">{note}</small>}
      </div>
      <HotkeyCapture
        label={label}
        combo={combo}
        onChange={onChange}
        clash={clash !== undefined}
        keyboardOnly={keyboardOnly}
        onNote={setNote}
      />
      {onReset && (
        <IconButton
          icon="refresh"
          label={custom ? 'Вернуть комбинацию по умолчанию' : 'Комбинация и так по умолчанию'}
          disabled={!custom}
          onClick={onReset}
        />
      )}
    </div>
  )
}
