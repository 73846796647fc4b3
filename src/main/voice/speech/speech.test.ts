import { afterEach, expect, test, vi } from 'vitest'
import type { TtsAudio } from '#shared/voice'
import { startSpeechServices } from '../testing.ts'
import { createGeminiSpeech, SpeechError } from './gemini.ts'
import { createSpeaker } from './speaker.ts'

afterEach(() => void vi.useRealTimers())

test('Gemini’s bare samples become a WAV file at the rate that it names', async () => {
  const services = await startSpeechServices()
  const speak = createGeminiSpeech(services.url)
  const audio = await speak({ text: 'Готово', voice: 'Puck', model: 'tts-1' }, 'own-key')
  const wav = Buffer.from(audio.dataUrl.split(',')[1]!, 'base64')
  expect([wav.toString('latin1', 0, 4), wav.readUInt32LE(24), wav.length]).toEqual(['RIFF', 8000, 1644])
  expect(audio).toMatchObject({ seconds: 0.1, bytes: 1644, voice: 'Puck', model: 'tts-1' })
  expect(services.asked).toMatchObject([
    { path: '/models/tts-1:generateContent', headers: { 'x-goog-api-key': 'own-key' } },
  ])
  await expect(speak({ text: 'а' }, '')).rejects.toThrow('нет ключа Gemini для озвучки')
  await expect(speak({ text: ' ' }, 'own-key')).rejects.toThrow('нечего произносить')
  await services.close()
  await expect(speak({ text: 'а' }, 'own-key')).rejects.toThrow(/Нет связи с Gemini/)
})

function speaker(fails?: (text: string) => Error | undefined) {
  vi.useFakeTimers()
  const said: (string | undefined)[] = []
  const errors: string[] = []
  const made = createSpeaker({
    key: () => 'key',
    voice: () => 'Kore',
    model: () => 'm',
    async speak({ text }) {
      const error = fails?.(text)
      if (error) throw error
      return { dataUrl: text, bytes: 1, seconds: 2, voice: '', model: '' } satisfies TtsAudio
    },
    emit: (audio) => void said.push(audio?.dataUrl),
    onError: (code) => void errors.push(code),
  })
  return { ...made, said, errors }
}

test('lines follow each other; of many only the newest and the important ones are said', async () => {
  const { say, said } = speaker()
  say('раз', 'normal')
  say('раз', 'normal')
  await vi.advanceTimersByTimeAsync(1000)
  say('итог', 'high')
  for (const text of ['а', 'б', 'в', 'г', 'д']) say(text, 'normal')
  expect(said).toEqual(['раз'])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(said).toEqual(['раз', 'итог', 'б', 'в', 'г', 'д'])
})

test('a stop ends what is said, also by the windows themselves, and what waits', async () => {
  const { say, stop, said } = speaker()
  stop()
  say('раз', 'normal')
  say('два', 'high')
  await vi.advanceTimersByTimeAsync(100)
  stop()
  say('три', 'normal')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(said).toEqual([undefined, 'раз', undefined, 'три'])
})

test('while the quota is used up only results are tried', async () => {
  const { say, said, errors } = speaker((text) => (text === 'раз' ? new SpeechError('много', 'quota') : undefined))
  say('раз', 'normal')
  await vi.advanceTimersByTimeAsync(1)
  say('два', 'normal')
  say('итог', 'high')
  await vi.advanceTimersByTimeAsync(61_000)
  say('три', 'normal')
  await vi.advanceTimersByTimeAsync(1)
  expect([errors, said]).toEqual([['quota'], ['итог', 'три']])
})
