import type { WebView } from '#desktop'
import { settledWithin } from '#shared/base'
import type { FillLoginResult } from '#shared/browser'
import { fillForm, probeForms } from './autofill.ts'
import type { Credentials } from './credentials.ts'
import type { LoginPage } from './page.ts'
import { originOf } from './sites.ts'

/** A page that takes longer is judged as it stands. */
const RELOAD_MS = 15_000

export const fillRefused = (error: string, known?: Partial<FillLoginResult>): FillLoginResult => ({
  ok: false,
  username: '',
  stage: 'none',
  filled: [],
  submitted: false,
  error,
  ...known,
})

const loaded = (view: WebView) =>
  new Promise<void>((resolve) => {
    const forget = [view.on('loadStop', done), view.on('closed', done)]
    function done() {
      for (const end of forget) end()
      resolve()
    }
  })

/** Answers whether the page had to be loaded anew: a script that an agent has left there could read the field. */
async function guard({ driver }: LoginPage['holder'], view: WebView, password: string): Promise<boolean> {
  try {
    await driver?.guardSecret(password)
    return false
  } catch {
    const done = loaded(view)
    // A form that came as the answer to a wrong password would send that again.
    if (view.isPosted()) view.load(view.url())
    else view.reload()
    await settledWithin(done, RELOAD_MS)
    await driver?.guardSecret(password)
    return true
  }
}

interface FillWish {
  username?: string
  submit: boolean
  /** Aborted when an agent that has asked for it may no longer act in the page. */
  signal?: AbortSignal
}

/** The password goes from the store into the page's field, and into no answer. */
export async function fillLogin(
  credentials: Credentials,
  { view, url, profileId, holder }: LoginPage,
  wish: FillWish,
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
  let stage = (await probeForms(view))?.stage ?? 'none'
  if (view && stage === 'password') {
    if (await guard(holder, view, login.password)) stage = (await probeForms(view))?.stage ?? 'none'
    holder.secret = login.password
    holder.log.secrets.add(login.password)
  }
  if (view && originOf(view.url()) !== origin)
    return fillRefused('страница сменилась, пока искал форму входа — дождись загрузки и повтори', { username })
  if (!view || stage === 'none') return fillRefused('на странице не видно формы входа', { username })
  if (stage === 'username' && !username) {
    const advice = 'введи его сам (browser_type), пароль подставлю на следующем шаге'
    return fillRefused(`в сохранённом входе для ${origin} нет логина — ${advice}`, { stage })
  }

  wish.signal?.throwIfAborted()
  const password = stage === 'password' ? login.password : ''
  const reply = await fillForm(view, { origin, username, password, submit: wish.submit })
  if (!reply) return fillRefused('страница не ответила автозаполнению', { username, stage })
  if (reply.ok) credentials.markCredentialUsed(login.id)
  return { ...reply, username, stage }
}
