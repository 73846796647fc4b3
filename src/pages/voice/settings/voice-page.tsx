import { Button, Group } from '#pages/kit/ui'
import type { SettingsPageProps } from '#pages/model/parts'
import { MicrophoneGroup } from './microphone.tsx'
import { RecognitionGroup } from './recognition.tsx'
import { VocabularyGroup } from './vocabulary.tsx'
import { VoiceToggle } from './voice-toggle.tsx'

/** The voice section of the settings. */
export const VoicePage = ({ onSection }: SettingsPageProps) => (
  <>
    <MicrophoneGroup />
    <RecognitionGroup />
    <Group title="Диктовка в чат">
      <VoiceToggle
        name="voiceReviewBeforeSend"
        label="Показывать текст перед отправкой"
        hintText="Выключено — сказанное уходит агенту сразу."
      />
      <VoiceToggle
        name="voiceLearnCorrections"
        label="Предлагать запомнить исправления"
        hintText="Поправили название в надиктованном тексте — в следующий раз оно запишется правильно."
      />
    </Group>
    <VocabularyGroup />
    <Group title="Ответы вслух">
      <Button onClick={() => onSection('yelt')}>Настроить в разделе «YeltoAgent»</Button>
    </Group>
  </>
)
