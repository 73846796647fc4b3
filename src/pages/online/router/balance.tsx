import { Button, Group, Hint, Notice, Row } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { fmtWhen } from '#shared/base'
import { rubles } from './money.ts'
import type { Router } from './use-router.ts'

export function Balance({ router: { view, setView, busy, run, noteOf } }: { router: Router }) {
  if (view?.signedIn === false) {
    return (
      <Group title="Баланс">
        <Hint>Войдите в аккаунт YeltoCode — Yelto Router работает по нему.</Hint>
        <Row>
          <Button kind="primary" onClick={() => openSettings('account')}>
            Войти
          </Button>
        </Row>
      </Group>
    )
  }

  const topup = async () =>
    (await yelto.routerTopup())?.portal === false
      ? 'Кабинет открыт в браузере — войдите тем же аккаунтом YeltoCode.'
      : undefined

  async function refresh() {
    const fresh = await yelto.routerRefresh()
    if (fresh) setView(fresh)
    return undefined
  }

  const { balanceKop = null, updatedAt = 0, error } = view ?? {}
  const note = noteOf('topup', 'refresh')
  return (
    <Group title="Баланс">
      <p className="router-balance">
        <strong>{balanceKop === null ? '—' : rubles(balanceKop)}</strong>
        {updatedAt > 0 && <span>обновлено {fmtWhen(updatedAt)}</span>}
      </p>
      <Hint>
        Один баланс на всё: Claude Code и OpenCode в приложении, облако и ваши ключи с сайта. Платными здесь бывают
        только запросы к модели. Арендованные серверы продлеваются с баланса, который виден в «Хостинге».
      </Hint>
      <Row>
        <Button kind="primary" disabled={busy !== undefined} onClick={() => run('topup', topup)}>
          {busy === 'topup' ? 'Открываем…' : 'Пополнить'}
        </Button>
        <Button disabled={busy !== undefined} onClick={() => run('refresh', refresh)}>
          {busy === 'refresh' ? 'Обновляю…' : 'Обновить'}
        </Button>
      </Row>
      {error && <Notice kind="fail">{error}</Notice>}
      {note && <Hint>{note}</Hint>}
    </Group>
  )
}
