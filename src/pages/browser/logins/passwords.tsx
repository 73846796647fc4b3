import { useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Hint, ListEmpty, Notice, Row, TextInput, tip, useLoad } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { BrowserProfiles, LoginInput, LoginsStatus, NeverSaved, SavedLoginView } from '#shared/browser'
import { LoginForm } from './login-form.tsx'
import { LoginRow } from './login-row.tsx'
import { profileName, withoutScheme } from './texts.ts'
import './logins.css'

async function loadAll() {
  try {
    const [logins = [], status, never = []] = await Promise.all([
      yelto.browserLoginsList(),
      yelto.browserLoginsStatus(),
      yelto.browserLoginsNever(),
    ])
    return { logins, status, never }
  } catch (error) {
    console.error('[browser] не удалось прочитать пароли:', error)
    throw error
  }
}

const matches = ({ origin, username, note = '' }: SavedLoginView, search: string) =>
  [origin, username, note].some((text) => text.toLowerCase().includes(search.trim().toLowerCase()))

const StatusLine = ({ encrypted, count, path }: LoginsStatus) =>
  encrypted ? (
    <Hint>
      Зашифрованы ключницей ОС · записей: {count} · {path}
    </Hint>
  ) : (
    <Notice kind="warn">
      Ключница ОС недоступна: пароли нельзя ни сохранить, ни подставить. Откройте её и перезапустите YeltoCode. Файл
      паролей: {path}
    </Notice>
  )

function Passwords({ profiles: { profiles, defaultId } }: { profiles: BrowserProfiles }) {
  const list = useLoad(loadAll)
  const { logins, status, never } = list.value ?? { logins: [], never: [] }
  const [search, setSearch] = useState('')
  const [revealed, setRevealed] = useState<Record<string, string | undefined>>({})
  const [form, setForm] = useState<LoginInput>()
  const [asking, setAsking] = useState<string>()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const show = (id: string, password?: string) => setRevealed((all) => ({ ...all, [id]: password }))

  async function attempt(failed: string, work: () => Promise<void>, logged = failed) {
    try {
      await work()
    } catch (failure) {
      console.error(`[browser] ${logged.toLowerCase()}:`, failure)
      setError(`${failed}: ${messageOf(failure)}`)
    }
  }

  async function change(...task: Parameters<typeof attempt>) {
    setBusy(true)
    setError('')
    await attempt(...task)
    setBusy(false)
    await list.reload()
  }

  async function save(input: LoginInput) {
    const saved = await yelto.browserLoginSave(input)
    const noKeychain = input.password && !status?.encrypted
    if (!saved) throw new Error(noKeychain ? 'ключница ОС недоступна' : 'хранилище заполнено, удалите ненужные пароли')
    // What is shown would be the old password.
    if (input.password !== undefined) show(saved.id)
    setForm(undefined)
  }

  async function remove(id: string) {
    await yelto.browserLoginDelete(id)
    setAsking(undefined)
  }

  async function toggleReveal(id: string) {
    if (revealed[id] !== undefined) return show(id)
    const password = await yelto.browserLoginReveal(id)
    if (password === null) throw new Error('ключница ОС сейчас его не открывает')
    show(id, password)
  }

  async function allow({ profileId, origin }: NeverSaved) {
    await yelto.browserLoginsAllow(profileId, origin)
    await list.reload()
  }

  const add = () => setForm({ profileId: defaultId || profiles[0]?.id || 'main', origin: '', username: '' })
  const found = logins.filter((login) => matches(login, search))
  return (
    <>
      <Hint>
        Логины и пароли, введённые в браузер-панелях. Они принадлежат ПРОФИЛЮ браузера: в разных профилях живут разные
        аккаунты. Агент может входить сохранённым паролем, но самого пароля он не видит — тот подставляется прямо в поле
        страницы.
      </Hint>
      {status && <StatusLine {...status} />}
      <Row>
        <TextInput label="Поиск паролей" placeholder="Поиск по сайту или логину" value={search} onChange={setSearch} />
        <Button icon="plus" disabled={busy || !!form} onClick={add}>
          Добавить
        </Button>
      </Row>
      {form && (
        <LoginForm
          key={form.id}
          initial={form}
          profiles={profiles}
          busy={busy}
          onSave={(input) => change('Не удалось сохранить', () => save(input), 'не удалось сохранить пароль')}
          onCancel={() => setForm(undefined)}
        />
      )}
      {error && <Notice kind="fail">{error}</Notice>}
      {list.error && <Notice kind="fail">Не удалось прочитать пароли: {list.error}</Notice>}
      {found.length > 0 && (
        <ul className="logins-list" aria-label="Сохранённые пароли">
          {found.map((login) => (
            <LoginRow
              key={login.id}
              login={login}
              busy={busy}
              profile={profiles.find(({ id }) => id === login.profileId)}
              profileName={profileName(profiles, login.profileId)}
              revealed={revealed[login.id]}
              asking={asking === login.id}
              onReveal={() => attempt('Не удалось показать пароль', () => toggleReveal(login.id))}
              onEdit={() => setForm(login)}
              onAsk={(asks) => setAsking(asks ? login.id : undefined)}
              onDelete={() => change('Не удалось удалить', () => remove(login.id))}
            />
          ))}
        </ul>
      )}
      {found.length === 0 && !list.error && (status || !list.loading) && (
        <ListEmpty>
          {logins.length > 0
            ? 'Ничего не нашлось.'
            : status?.encrypted === false
              ? 'Паролей пока нет.'
              : 'Паролей пока нет. Войдите на сайт в браузер-панели — приложение предложит сохранить вход.'}
        </ListEmpty>
      )}
      {never.length > 0 && (
        <>
          <Hint>Сайты, для которых вы выбрали «Никогда»:</Hint>
          <ul className="logins-list">
            {never.map((site) => (
              <li key={`${site.profileId}|${site.origin}`} className="logins-row">
                <p className="logins-text">
                  {withoutScheme(site.origin)} · {profileName(profiles, site.profileId)}
                </p>
                <Button
                  {...tip('Снова предлагать сохранять пароль для этого сайта')}
                  onClick={() => attempt('Не получилось', () => allow(site))}
                >
                  Снова спрашивать
                </Button>
              </li>
            ))}
          </ul>
        </>
      )}
    </>
  )
}

/** Revealed passwords live only as long as this section is shown. */
export const BrowserPasswords = ({ profiles }: { profiles: BrowserProfiles }) =>
  knows('browserLoginsList') ? (
    <Passwords profiles={profiles} />
  ) : (
    <Hint>Хранилище паролей появится после перезапуска приложения — эта сборка ещё не умеет его показывать.</Hint>
  )
