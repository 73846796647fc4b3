import { type FormEvent, useState } from 'react'
import { Button, TextInput } from '#pages/kit/ui'

interface AuthorFormProps {
  busy: boolean
  onSubmit(name: string, email: string): void
}

/** For a commit that git has refused because it doesn't know the user. */
export function AuthorForm({ busy, onSubmit }: AuthorFormProps) {
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const isFilled = name.trim() !== '' && email.trim() !== ''

  function submit(event: FormEvent) {
    event.preventDefault()
    onSubmit(name, email)
  }
  return (
    <form className="changes-question" aria-label="Автор коммитов" onSubmit={submit}>
      <p>Git не знает, от чьего имени коммит. Подпись сохранится в настройках Git.</p>
      <TextInput label="Имя" placeholder="Имя" autoFocus value={name} onChange={setName} />
      <TextInput label="Почта" placeholder="Почта" value={email} onChange={setEmail} />
      <div className="changes-buttons">
        <Button size="small" kind="primary" type="submit" disabled={busy || (!isFilled && 'Укажите имя и почту')}>
          Сохранить и закоммитить
        </Button>
      </div>
    </form>
  )
}
