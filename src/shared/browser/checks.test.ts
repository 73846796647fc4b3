import { expect, test } from 'vitest'
import { parseBrowserScenario } from './index.ts'

const target = { role: 'button', name: 'Купить' }
const sound = {
  version: 1,
  id: '01234567-89ab-cdef-0123-456789abcdef',
  title: ' Покупка ',
  startUrl: 'https://shop.example',
  allowedOrigins: ['https://shop.example/', 'https://shop.example', 'http://cdn.example:8080'],
  viewport: { width: 390, height: 844, mobile: true },
  steps: [{ kind: 'assertText', text: 'Готово' }],
}
const step = (given: object) => ({ steps: [given, ...sound.steps] })
const times = (count: number) => Array.from({ length: count }, () => sound.steps[0])

test('a scenario keeps its known fields in their normal form', () => {
  const steps = [
    { kind: 'click', target: { ...target, extra: 1 }, input: 'x' },
    { kind: 'download', target, filename: 'отчёт.pdf', sha256: 'AB'.repeat(32) },
    { kind: 'download', target, filename: 'a' },
    { kind: 'navigate', url: 'http://cdn.example:8080/a b' },
  ]
  expect(parseBrowserScenario({ ...sound, steps, extra: 1 })).toEqual({
    ...sound,
    startUrl: 'https://shop.example/',
    allowedOrigins: ['https://shop.example', 'http://cdn.example:8080'],
    steps: [
      { kind: 'click', target },
      { kind: 'download', target, filename: 'отчёт.pdf', sha256: 'ab'.repeat(32) },
      { kind: 'download', target, filename: 'a' },
      { kind: 'navigate', url: 'http://cdn.example:8080/a%20b' },
    ],
  })
})

test.each<[string, unknown]>([
  ['Нужен сценарий', undefined],
  ['Некорректная версия или ID сценария', { id: `${sound.id}0` }],
  ['Некорректно: название', { title: '  ' }],
  ['Некорректно: название', { title: 'я'.repeat(161) }],
  ['Разрешён только HTTP(S) без логина и пароля в URL', { startUrl: 'https://a:b@shop.example' }],
  ['Разрешён только HTTP(S) без логина и пароля в URL', { startUrl: 'file:///etc/passwd' }],
  ['Укажите разрешённые origin', { allowedOrigins: [] }],
  ['Укажите origin без пути', { allowedOrigins: ['https://shop.example/?a'] }],
  ['Адрес вне разрешённых origin', { startUrl: 'https://other.example' }],
  ['Viewport: 240–2560 px', { viewport: { width: 239, height: 800, mobile: false } }],
  ['Viewport: 240–2560 px', { viewport: { width: 300.5, height: 800, mobile: false } }],
  ['Сценарий: от 1 до 100 шагов', { steps: times(101) }],
  ['Некорректный шаг', step([])],
  ['Адрес вне разрешённых origin', step({ kind: 'assertUrl', url: 'https://other.example' })],
  ['Некорректно: роль', step({ kind: 'click' })],
  ['Некорректно: имя элемента', step({ kind: 'drag', target, destination: { role: 'button' } })],
  ['Имя входного параметра: буквы, цифры, _', step({ kind: 'type', target, input: '1a' })],
  ['Некорректный файл или SHA256', step({ kind: 'download', target, filename: '../a' })],
  ['Некорректный файл или SHA256', step({ kind: 'download', target, filename: 'a', sha256: '' })],
  ['Клавиша не поддерживается сценариями', step({ kind: 'key', key: 'F1' })],
  ['Некорректная прокрутка', step({ kind: 'scroll', direction: 'down', amount: 5001 })],
  ['Неизвестный шаг сценария', step({ kind: 'constructor' })],
  ['Добавьте хотя бы одну проверку результата', { steps: [{ kind: 'click', target }] }],
])('%s: %j', (refusal, change) => {
  expect(() => parseBrowserScenario(change && { ...sound, ...(change as object) })).toThrow(refusal)
})

test('the limits themselves are allowed', () => {
  const limits = { title: 'я'.repeat(160), steps: times(100), viewport: { width: 240, height: 2560, mobile: false } }
  expect(parseBrowserScenario({ ...sound, ...limits, id: '-'.repeat(36) }).steps).toHaveLength(100)
})
