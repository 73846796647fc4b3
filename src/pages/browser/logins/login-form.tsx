import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { Button, Picker, Row, TextInput, useFocusBack } from '#pages/kit/ui'
import { normalizeUrl } from '#shared/base'
import type { BrowserProfile, LoginInput } from '#shared/browser'
import { profileName } from './texts.ts'

interface LoginFormProps {
  /** With an id it is an edit. */
  initial: LoginInput
  profiles: readonly BrowserProfile[]
  busy: boolean
  onSave(input: LoginInput): void
  onCancel(): void
}

/** The form opens below the list's tools, where the page may end. */
const bringIntoView = (form: HTMLFormElement | null) => void form?.scrollIntoView({ block: 'nearest' })

export function LoginForm({ initial, profiles, busy, onSave, onCancel }: LoginFormProps) {
  const { id } = initial
  useFocusBack()
  const [profileId, setProfileId] = useState(initial.profileId)
  const [texts, setTexts] = useState({
    origin: initial.origin,
    username: initial.username,
    password: '',
    note: initial.note ?? '',
  })
  const site = texts.origin.trim()
  const field = (name: keyof typeof texts) => ({
    value: texts[name],
    onChange: (text: string) => setTexts({ ...texts, [name]: text }),
  })

  function submit(event: FormEvent) {
    event.preventDefault()
    onSave({
      id,
      profileId,
      origin: normalizeUrl(site),
      username: texts.username.trim(),
      // An empty one for a new entry also removes that of a saved login with the same name.
      password: id ? texts.password || undefined : texts.password,
      note: texts.note.trim(),
    })
  }

  /** Or the settings would close, with all that was typed. */
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    onCancel()
  }

  return (
    <form
      ref={bringIntoView}
      className="logins-form"
      aria-label="Сохранённый вход"
      autoComplete="off"
      onSubmit={submit}
      onKeyDown={onKeyDown}
    >
      <Picker
        label="Профиль"
        value={profileId}
        options={[...new Set([...profiles.map((profile) => profile.id), profileId])].map((value) => ({
          value,
          label: profileName(profiles, value),
        }))}
        // A login stays in the profile that it was saved in.
        disabled={id !== undefined}
        onChange={setProfileId}
      />
      <TextInput label="Сайт" placeholder="Сайт (например example.com)" autoFocus {...field('origin')} />
      <TextInput label="Логин" placeholder="Логин" {...field('username')} />
      <TextInput
        label="Пароль"
        type="password"
        placeholder={id ? 'Новый пароль (пусто — оставить прежний)' : 'Пароль'}
        {...field('password')}
      />
      <TextInput
        label="Заметка"
        className="logins-note"
        placeholder="Заметка (необязательно): «рабочий аккаунт», «тестовый стенд»"
        {...field('note')}
      />
      <Row>
        <Button disabled={busy} onClick={onCancel}>
          Отмена
        </Button>
        <Button type="submit" kind="primary" disabled={busy || (!site && 'Сначала укажите сайт')}>
          Сохранить
        </Button>
      </Row>
    </form>
  )
}
