import { beforeEach, expect, test } from 'vitest'
import { useSettingsStore } from '#pages/model/settings'
import { defaults } from '#shared/programs/settings'
import { voiceCorrection } from './changed-words.ts'
import { rememberCorrection } from './remember.ts'

test.each([
  ['открой елто код сейчас', 'открой YeltoCode сейчас', 'елто код → YeltoCode'],
  ['запусти «вит».', 'запусти «Vite».', 'вит → Vite'],
  ['файл ридми', 'файл README.md.', 'ридми → README.md'],
  ['одно и то же', 'одно и то же', ''],
  ['лишнее слово тут', 'лишнее тут', ''],
  ['раз', 'совсем другой текст из многих слов сразу', ''],
  ['конец!', 'конец.', ''],
])('%s → %s', (before, after, change) => {
  const { from, to } = voiceCorrection(before, after) ?? {}
  expect(from ? `${from} → ${to}` : '').toBe(change)
})

const terms = () => useSettingsStore.getState().settings.voiceVocabulary
beforeEach(() => useSettingsStore.setState({ settings: { ...defaults, voiceVocabulary: [] } }))

test('a correction is a new name, or another way in which a known one is heard', () => {
  rememberCorrection({ from: 'вит', to: 'Vite' }, 'w1')
  rememberCorrection({ from: 'вайт', to: 'vite' }, 'w1')
  rememberCorrection({ from: 'Вит', to: 'Vite' }, 'w1')
  rememberCorrection({ from: 'вит', to: 'Vite' }, undefined)
  expect(terms()).toMatchObject([{ text: 'Vite', aliases: ['вит', 'вайт'], workspaceId: 'w1' }, { aliases: ['вит'] }])
})

test('a full vocabulary says what to do', () => {
  for (let index = 0; index < 12; index++) rememberCorrection({ from: `вит ${index}`, to: 'Vite' }, undefined)
  expect(() => rememberCorrection({ from: 'ещё', to: 'Vite' }, undefined)).toThrow(/уже 12 вариантов/)
  const full = Array.from({ length: 300 }, (_, index) => ({ ...terms()[0]!, id: `${index}`, text: `имя ${index}` }))
  useSettingsStore.setState({ settings: { ...defaults, voiceVocabulary: full } })
  expect(() => rememberCorrection({ from: 'а', to: 'б' }, undefined)).toThrow(/уже 300 названий/)
})
