import { useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Field, Group, Hint, type Option, Row, TextInput, tip } from '#pages/kit/ui'
import { SettingPicker, SettingText, SettingToggle, useSettingsStore } from '#pages/model/settings'
import { play } from '#pages/voice'
import { fmtDecimal, messageOf } from '#shared/base'

const VOICES: readonly Option[] = [
  { value: 'Kore', label: 'Kore — спокойный, ровный' },
  { value: 'Puck', label: 'Puck — живой, быстрый' },
  { value: 'Charon', label: 'Charon — низкий' },
  { value: 'Fenrir', label: 'Fenrir — напористый' },
  { value: 'Aoede', label: 'Aoede — мягкий' },
  { value: 'Zephyr', label: 'Zephyr — светлый' },
]
/** The first is the default. */
const MODELS = ['gemini-3.1-flash-tts-preview', 'gemini-2.5-flash-preview-tts', 'gemini-2.5-pro-preview-tts'] as const

/** How the own agent answers aloud. */
export const SpeechGroup = () => (
  <Group title="Голос YeltoAgent">
    <SettingToggle
      name="yeltVoiceReply"
      label="Отвечать голосом на голосовые команды"
      hintText="Скажете задачу вслух — YeltoAgent ответит вслух и по ходу дела будет говорить, что делает. На команды, набранные с клавиатуры, он молчит. Начнёте говорить поверх реплики — он замолчит и станет слушать."
    />
    <SpeechKey />
    <SettingPicker
      name="yeltVoiceName"
      label="Голос"
      hintText="Как звучит YeltoAgent. Проверить можно кнопкой выше."
      options={VOICES}
    />
    <SettingText
      name="yeltVoiceModel"
      label="Модель озвучки"
      hintText={`Поле редактируемое намеренно: идентификаторы моделей у Google меняются чаще, чем выходят наши сборки. Известные: ${MODELS.join(', ')}. Проверка выше отвечает текстом ошибки Google — по нему сразу видно, что не так с именем.`}
      placeholder={MODELS[0]}
    />
  </Group>
)

function SpeechKey() {
  const key = useSettingsStore(({ settings }) => settings.yeltVoiceKey)
  const [shown, setShown] = useState(false)
  const [testing, setTesting] = useState(false)
  const [result, setResult] = useState('')

  async function test(): Promise<string> {
    if (!knows('ttsTest')) return 'Обновите приложение: озвучка появится после обновления.'
    // The main process speaks with the settings that it holds.
    await useSettingsStore.getState().flush()
    const answer = await yelto.ttsTest('')
    if (!answer.ok) return `Не получилось: ${answer.error || 'неизвестная ошибка'}`
    const { dataUrl, seconds, voice } = answer.audio
    void play(dataUrl, setResult)
    return `Звучит — ${fmtDecimal(seconds)} с, голос ${voice}.`
  }
  async function tell() {
    setTesting(true)
    setResult('идёт проверка…')
    setResult(await test().catch((error) => `Не получилось: ${messageOf(error) || 'неизвестная ошибка'}`))
    setTesting(false)
  }

  return (
    <Field
      label="Ключ Google AI Studio"
      hintText="Для озвучки Gemini добавьте ключ из Google AI Studio: он хранится только в ваших настройках, запросы идут прямо с вашего компьютера. YeltoAgent формулирует ответы по смыслу запроса и озвучивает их выбранным голосом. Без ключа используется системный голос."
    >
      <Row>
        <TextInput
          label="Ключ Google AI Studio"
          type={shown ? 'text' : 'password'}
          autoComplete="off"
          placeholder="AIza…"
          value={key}
          onChange={(text) => useSettingsStore.getState().update({ yeltVoiceKey: text.trim() })}
        />
        <Button aria-pressed={shown} onClick={() => setShown(!shown)} {...tip(shown ? 'Скрыть ключ' : 'Показать ключ')}>
          {shown ? 'Скрыть' : 'Показать'}
        </Button>
        <Button disabled={testing || (!key && 'Сначала вставьте ключ')} onClick={tell}>
          Проверить
        </Button>
      </Row>
      {result && <Hint>{result}</Hint>}
    </Field>
  )
}
