import { type FormEvent, useId, useState } from 'react'
import { Button, ConfirmButton, Dialog, Field, Notice, Progress } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { Account } from '#shared/programs/limits'
import { AccountCard, nameOf } from './account-card.tsx'
import { NO_SERVICE, useAccountInfo, useAccountService } from './use-account-info.ts'
import './account.css'

const LEAST_PASSWORD = 8

interface AccountModalProps {
  onClose(): void
  initialRegister?: boolean
}

export function AccountModal({ onClose, initialRegister = false }: AccountModalProps) {
  const { account, error: loadError, loading, hasSession, reload } = useAccountInfo()
  const service = useAccountService()
  const [register, setRegister] = useState(initialRegister)
  const [busy, setBusy] = useState<'login' | 'logout'>()
  const [error, setError] = useState('')

  async function run(kind: 'login' | 'logout', work: () => Promise<unknown> | undefined, otherwise: string) {
    setBusy(kind)
    setError('')
    try {
      await work()
      await reload()
    } catch (failure) {
      setError(messageOf(failure) || otherwise)
    }
    setBusy(undefined)
  }

  const title = register ? 'Создать аккаунт' : 'Войти в YeltoCode'
  const problem = error || loadError
  return (
    <Dialog title={hasSession ? 'Аккаунт' : title} label="Аккаунт" onClose={onClose} width={400}>
      <div className="account-dialog">
        {problem && <Notice kind="fail">{problem}</Notice>}
        {loading && <Progress>Загрузка…</Progress>}
        {account && hasSession && (
          <SignedIn
            account={account}
            leaving={busy === 'logout'}
            onLeave={() => run('logout', () => yelto.accountClear(), 'Не удалось выйти')}
          />
        )}
        {service && !service.available && !hasSession && <Notice>{NO_SERVICE}</Notice>}
        {account && !hasSession && service?.available && (
          <SignInForm
            site={service.site}
            register={register}
            busy={busy !== undefined}
            onMode={() => {
              setRegister(!register)
              setError('')
            }}
            onSubmit={(email, password, agree) =>
              run(
                'login',
                () => (register ? yelto.accountRegister(email, password, agree) : yelto.accountLogin(email, password)),
                'Не удалось войти',
              )
            }
          />
        )}
      </div>
    </Dialog>
  )
}

function SignedIn({ account, leaving, onLeave }: { account: Account; leaving: boolean; onLeave(): void }) {
  const name = nameOf(account)
  return (
    <>
      <AccountCard name={name} email={account.email === name ? undefined : account.email} />
      <ConfirmButton
        label={leaving ? 'Выходим…' : 'Выйти'}
        confirmLabel="Точно выйти? Нажмите ещё раз"
        disabled={leaving}
        onConfirm={onLeave}
      />
    </>
  )
}

interface SignInFormProps {
  site: string
  register: boolean
  busy: boolean
  onMode(): void
  onSubmit(email: string, password: string, agree: boolean): void
}

function SignInForm({ site, register, busy, onMode, onSubmit }: SignInFormProps) {
  const [email, setEmail] = useState('')
  const [password, setPassword] = useState('')
  const [agree, setAgree] = useState(false)
  const [shown, setShown] = useState(false)
  const passwordId = useId()
  const submitLabel = register ? 'Создать аккаунт' : 'Войти'

  function submit(event: FormEvent) {
    event.preventDefault()
    onSubmit(email, password, agree)
  }

  return (
    <form className="account-dialog" onSubmit={submit}>
      <Field label="Email">
        <input
          className="ui-input"
          aria-label="Email"
          type="email"
          autoComplete="email"
          placeholder="anna@example.com"
          required
          // biome-ignore lint/a11y/noAutofocus: the user opened the dialog to type here
          autoFocus
          disabled={busy}
          value={email}
          onChange={({ target }) => setEmail(target.value)}
        />
      </Field>
      <Field label="Пароль">
        <div className="account-password">
          <input
            id={passwordId}
            className="ui-input"
            aria-label="Пароль"
            type={shown ? 'text' : 'password'}
            autoComplete={register ? 'new-password' : 'current-password'}
            placeholder={register ? `От ${LEAST_PASSWORD} символов` : '••••••••'}
            minLength={register ? LEAST_PASSWORD : undefined}
            required
            disabled={busy}
            value={password}
            onChange={({ target }) => setPassword(target.value)}
          />
          <Button kind="quiet" aria-pressed={shown} aria-controls={passwordId} onClick={() => setShown(!shown)}>
            {shown ? 'Скрыть' : 'Показать'}
          </Button>
        </div>
      </Field>
      {register && (
        <label className="account-consent">
          <input type="checkbox" required checked={agree} onChange={({ target }) => setAgree(target.checked)} />
          <span>
            Принимаю <SiteLink site={site} page="oferta" text="условия" /> и{' '}
            <SiteLink site={site} page="privacy" text="политику конфиденциальности" />
          </span>
        </label>
      )}
      <Button kind="primary" type="submit" disabled={busy}>
        {busy ? 'Подождите…' : submitLabel}
      </Button>
      <div className="account-links">
        <Button kind="link" disabled={busy} onClick={onMode}>
          {register ? 'Уже есть аккаунт' : 'Создать аккаунт'}
        </Button>
        {site && <SiteLink site={site} page="forgot" text="Забыли пароль?" />}
      </div>
    </form>
  )
}

function SiteLink({ site, page, text }: { site: string; page: string; text: string }) {
  if (!site) return text
  return (
    <Button kind="link" onClick={() => void yelto.openExternal(`${site}/${page}.php`)}>
      {text}
    </Button>
  )
}
