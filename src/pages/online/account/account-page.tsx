import { useState } from 'react'
import { Button, ConfirmButton, Group, Hint, Notice, Progress, Row } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import { AccountCard, nameOf } from './account-card.tsx'
import { accountChanged, openAccount } from './store.ts'
import { NO_SERVICE, useAccountInfo, useAccountService } from './use-account-info.ts'
import './account.css'

/** The account's section of the settings. */
export function AccountPage() {
  const { account, loading, hasSession, reload } = useAccountInfo()
  const service = useAccountService()
  const [busy, setBusy] = useState<'leave' | 'portal'>()
  const [error, setError] = useState('')

  async function run(kind: typeof busy, work: () => Promise<void> | undefined, otherwise: string) {
    setBusy(kind)
    setError('')
    try {
      await work()
    } catch (failure) {
      setError(messageOf(failure) || otherwise)
    }
    setBusy(undefined)
  }
  async function leave() {
    await yelto.accountClear()
    accountChanged()
    await reload()
  }

  if (loading) return <Progress>Загрузка…</Progress>
  if (!hasSession && service?.available === false) {
    return (
      <Group>
        <AccountCard name="Вы не вошли" />
        <Hint>{NO_SERVICE}</Hint>
      </Group>
    )
  }
  if (!account || !hasSession) {
    return (
      <Group>
        <AccountCard name={account?.unreadable ? 'Вход сейчас не читается' : 'Вы не вошли'} />
        <Hint>
          {account?.unreadable
            ? 'Ключница системы закрыта или сменилась. Откройте её и перезапустите YeltoCode или войдите заново.'
            : 'Войдите или создайте аккаунт.'}
        </Hint>
        <Row>
          <Button kind="primary" onClick={() => openAccount()}>
            Войти
          </Button>
          <Button onClick={() => openAccount('register')}>Создать аккаунт</Button>
        </Row>
      </Group>
    )
  }
  return (
    <Group>
      <AccountCard name={nameOf(account)} email={account.email} />
      {error && <Notice kind="fail">{error}</Notice>}
      <Row>
        {service?.site && (
          <Button
            disabled={busy !== undefined}
            onClick={() => run('portal', () => yelto.accountPortal(), 'Не удалось открыть личный кабинет')}
          >
            {busy === 'portal' ? 'Открываем…' : 'Личный кабинет'}
          </Button>
        )}
        <ConfirmButton
          label={busy === 'leave' ? 'Выходим…' : 'Выйти'}
          confirmLabel="Точно выйти? Нажмите ещё раз"
          disabled={busy !== undefined}
          onConfirm={() => run('leave', leave, 'Не удалось выйти')}
        />
      </Row>
    </Group>
  )
}
