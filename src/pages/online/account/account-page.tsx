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
  const [leaving, setLeaving] = useState(false)
  const [error, setError] = useState('')

  async function leave() {
    setLeaving(true)
    setError('')
    try {
      await yelto.accountClear()
      accountChanged()
      await reload()
    } catch (failure) {
      setError(messageOf(failure) || 'Не удалось выйти')
    }
    setLeaving(false)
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
        <Button disabled={leaving} onClick={() => openAccount()}>
          Личный кабинет
        </Button>
        <ConfirmButton
          label={leaving ? 'Выходим…' : 'Выйти'}
          confirmLabel="Точно выйти? Нажмите ещё раз"
          disabled={leaving}
          onConfirm={leave}
        />
      </Row>
    </Group>
  )
}
