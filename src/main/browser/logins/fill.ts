import type { FillLoginResult } from '#shared/browser'
import type { BrowserTabRecord } from '../records.ts'
import { fillForm, probeForms } from './autofill.ts'
import type { Credentials } from './credentials.ts'
import { originOf } from './sites.ts'

const fillRefused = (error: string, known?: Partial<FillLoginResult>): FillLoginResult => ({
  ok: false,
  username: '',
  stage: 'none',
  filled: [],
  submitted: false,
  error,
  ...known,
})

/** The password goes from the store into the page's field, and into no answer. */
export async function fillLogin(
  credentials: Credentials,
  profileId: string,
  { view, url }: Pick<BrowserTabRecord, 'view' | 'url'>,
  wish: { username?: string; submit: boolean },
): Promise<FillLoginResult> {
  const origin = originOf(view ? view.url() : url)
  if (!origin && originOf(url))
    return fillRefused('страница ещё не загрузилась — дождись её (browser_wait_for) и повтори')
  if (!origin) return fillRefused('на этой странице (не http/https) паролей не бывает')
  // An empty name is a choice too: it must not sign in to another account.
  const strict = wish.username !== undefined
  const login = credentials.credentialForFill(profileId, origin, wish.username, { strict })
  if (!login) return fillRefused(`для ${origin} сохранённого входа нет`)

  const { username } = login
  const stage = (await probeForms(view))?.stage ?? 'none'
  if (view && originOf(view.url()) !== origin)
    return fillRefused('страница сменилась, пока искал форму входа — дождись загрузки и повтори', { username })
  if (!view || stage === 'none') return fillRefused('на странице не видно формы входа', { username })
  if (stage === 'username' && !username) {
    const advice = 'введи его сам (browser_type), пароль подставлю на следующем шаге'
    return fillRefused(`в сохранённом входе для ${origin} нет логина — ${advice}`, { stage })
  }

  const password = stage === 'password' ? login.password : ''
  const reply = await fillForm(view, { origin, username, password, submit: wish.submit })
  if (!reply) return fillRefused('страница не ответила автозаполнению', { username, stage })
  if (reply.ok) credentials.markCredentialUsed(login.id)
  return { ...reply, username, stage }
}
