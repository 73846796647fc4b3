import { useState } from 'react'
import { Button, Field, Group, Hint, Notice, Picker, Row, Slider, useLoad } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { useVoiceInput } from '../use-voice-input.ts'
import { VoiceActivity } from '../voice-activity.tsx'

/** The entries of the system's own choice, which is the first of ours. */
const ALIASES = ['default', 'communications']

const PROVIDERS: Readonly<Record<string, string>> = {
  whisper: 'Whisper (локально)',
  deepgram: 'Deepgram',
  soniox: 'Soniox',
  groq: 'Groq (эконом)',
}

async function findMicrophones() {
  const devices = await navigator.mediaDevices.enumerateDevices()
  return devices.filter(({ kind, deviceId }) => kind === 'audioinput' && !ALIASES.includes(deviceId))
}

function watchDevices(changed: () => void): () => void {
  navigator.mediaDevices.addEventListener('devicechange', changed)
  return () => navigator.mediaDevices.removeEventListener('devicechange', changed)
}

export function MicrophoneGroup() {
  const { voiceDeviceId = '', voiceVadLevel } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  const { value: microphones } = useLoad(findMicrophones, { watch: watchDevices })
  const options = (microphones ?? []).map(({ deviceId, label }) => ({ value: deviceId, label: label || 'Микрофон' }))
  if (voiceDeviceId && !options.some(({ value }) => value === voiceDeviceId))
    options.push({ value: voiceDeviceId, label: microphones ? 'Выбранный микрофон отключён' : '…' })
  return (
    <Group title="Микрофон">
      {microphones?.length === 0 && (
        <Notice kind="warn">Микрофон не найден. Подключите его — он появится здесь.</Notice>
      )}
      <Field label="Устройство">
        <Picker
          label="Устройство"
          value={voiceDeviceId}
          options={[{ value: '', label: 'Как в системе' }, ...options]}
          onChange={(id) => update({ voiceDeviceId: id })}
        />
      </Field>
      <Slider
        label={`Чувствительность: ${voiceVadLevel}`}
        hintText="Ниже — если распознаётся шум, выше — если теряются тихие слова."
        min={1}
        max={5}
        value={voiceVadLevel}
        onChange={(level) => update({ voiceVadLevel: level })}
      />
      <Trial />
    </Group>
  )
}

/** One sentence, to hear what the recogniser makes of it. */
function Trial() {
  const [heard, setHeard] = useState('')
  const [error, setError] = useState('')
  const voice = useVoiceInput({
    root: undefined,
    from: 'settings',
    onPartial: setHeard,
    onFinal: setHeard,
    onError: ({ message }) => setError(message),
  })
  const off = voice.state === 'off'

  function toggle() {
    setError('')
    if (off) setHeard('')
    voice.toggle()
  }

  return (
    <Field label="Проверка">
      <Row>
        <Button icon={off ? 'mic' : 'stop'} disabled={off && voice.processing} onClick={toggle}>
          {off ? 'Сказать фразу' : 'Остановить'}
        </Button>
        {(!off || voice.processing) && <VoiceActivity {...voice} />}
      </Row>
      {voice.provider && <Hint>Слушает {PROVIDERS[voice.provider] ?? 'другая служба'}</Hint>}
      {heard && <p>«{heard}»</p>}
      {error && <Notice kind="fail">{error}</Notice>}
    </Field>
  )
}
