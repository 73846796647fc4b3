import { expect, test } from 'vitest'
import { diagnose } from './diagnosis.ts'

test.each([
  ['Timed out while Enabling Automation Mode', 'введите код-пароль на телефоне в течение минуты', 'human_step'],
  ['error: DeviceLocked', 'Разблокируйте iPhone и повторите', 'human_step'],
  ['profile has not been explicitly trusted by the user', 'Доверьте разработчика', 'human_step'],
  ['install failed 0xe800801c', 'Подпись WebDriverAgent истекла', 'need_wda'],
  ['enable Developer Mode first', 'Включите «Режим разработчика»', 'human_step'],
  ['', 'WebDriverAgent не запустился: нет ответа', 'wda'],
  [`${'x'.repeat(400)} panic`, `WebDriverAgent не запустился: ${'x'.repeat(294)} panic`, 'wda'],
])('the log "%.40s" means "%s"', (log, message, code) => {
  expect(diagnose(log)).toMatchObject({ message: expect.stringContaining(message), code })
})
