import type { FillLoginResult } from '#shared/browser'

export const NO_USERNAME = '(без логина)'

export const withoutScheme = (origin: string): string => origin.replace(/^https?:\/\//, '')

export function fillOutcome(result: FillLoginResult | undefined): string {
  if (!result) return 'Не удалось подставить вход.'
  const { ok, error, stage, username, submitted, submitVia } = result
  if (!ok) return `Не вышло: ${error || 'формы входа на странице не видно'}`
  if (stage === 'username') return `Введён логин ${username}. Дальше — второй шаг с паролем.`
  const filled = `Подставлен вход ${username}`.trim()
  if (!submitted) return `${filled}. Нажмите «Войти».`
  return `${filled} — ${submitVia === 'enter' ? 'нажат Enter; проверьте, ушла ли форма' : 'форма отправлена'}.`
}
