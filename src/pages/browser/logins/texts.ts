import type { BrowserProfile, FillLoginResult } from '#shared/browser'

export const NO_USERNAME = '(без логина)'

export const withoutScheme = (origin: string): string => origin.replace(/^https?:\/\//, '')

/** No list has the storage that an agent's isolated tabs have of their own. */
export const profileName = (profiles: readonly BrowserProfile[], id: string): string =>
  profiles.find((profile) => profile.id === id)?.name ?? (id.startsWith('iso-') ? 'Агент (изолированно)' : id)

export function fillOutcome(result: FillLoginResult | undefined): string {
  if (!result) return 'Не удалось подставить вход.'
  const { ok, error, stage, username, submitted, submitVia } = result
  if (!ok) return `Не вышло: ${error || 'формы входа на странице не видно'}`
  if (stage === 'username') return `Введён логин ${username}. Дальше — второй шаг с паролем.`
  const filled = `Подставлен вход ${username}`.trim()
  if (!submitted) return `${filled}. Нажмите «Войти».`
  return `${filled} — ${submitVia === 'enter' ? 'нажат Enter; проверьте, ушла ли форма' : 'форма отправлена'}.`
}
