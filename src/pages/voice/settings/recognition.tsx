import { Field, Group, Hint, type Option, Picker } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import type { AppSettings } from '#shared/programs/settings'
import { VoiceToggle } from './voice-toggle.tsx'
import { WhisperFiles } from './whisper-files.tsx'

const MODES: readonly Option<AppSettings['voiceRecognition']>[] = [
  { value: 'local', label: 'На этом компьютере — Whisper' },
  { value: 'cloud', label: 'В облаке' },
]
const LANGUAGES: readonly Option<AppSettings['voiceLang']>[] = [
  { value: 'ru', label: 'Русский' },
  { value: 'auto', label: 'Определять по речи' },
]

export function RecognitionGroup() {
  const { voiceRecognition, voiceMixedLanguage, voiceLang } = useSettingsStore(({ settings }) => settings)
  const { update } = useSettingsStore.getState()
  return (
    <Group title="Распознавание">
      <Field label="Где распознавать речь">
        <Picker
          label="Где распознавать речь"
          value={voiceRecognition}
          options={MODES}
          onChange={(mode) => update({ voiceRecognition: mode })}
        />
      </Field>
      {voiceRecognition === 'local' ? (
        <WhisperFiles />
      ) : (
        <>
          <Hint>Речь уходит в службу распознавания от имени вашего аккаунта. Записи на компьютере не остаются.</Hint>
          <VoiceToggle
            name="voiceEconomyMode"
            label="Экономный режим"
            hintText="В облако уходит каждая фраза целиком, а не живой поток: дешевле, но текст появляется после паузы."
          />
          <VoiceToggle name="voiceSmartFormat" label="Ставить знаки препинания и писать числа цифрами" />
        </>
      )}
      <VoiceToggle
        name="voiceMixedLanguage"
        label="В русской речи есть английские названия"
        hintText="Язык определяется по каждой фразе."
      />
      {!voiceMixedLanguage && (
        <Field label="Язык">
          <Picker label="Язык" value={voiceLang} options={LANGUAGES} onChange={(lang) => update({ voiceLang: lang })} />
        </Field>
      )}
    </Group>
  )
}
