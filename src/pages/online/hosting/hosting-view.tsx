import { type ReactNode, useCallback, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Badge, Button, IconButton, Notice, Progress, tip } from '#pages/kit/ui'
import { ScreenActions } from '#pages/model/headers'
import { openAccount } from '#pages/online/account'
import { type HostingServer, isUsable, KEY_REFUSED, SERVERS_HIDDEN } from '#shared/online/hosting'
import { rub } from './format.ts'
import { OrderPanel } from './order-panel.tsx'
import { KeyCard, OwnServerPanel } from './own-server.tsx'
import { PublishCard } from './publish-card.tsx'
import { ServerCard } from './server-card.tsx'
import { TopUpPanel } from './top-up-panel.tsx'
import { useHosting } from './use-hosting.ts'
import './hosting.css'

type Hosting = ReturnType<typeof useHosting>

/** What keeps the cloud from working, and what to do. */
function CloudBanner({ snapshot, error, load }: Pick<Hosting, 'snapshot' | 'error' | 'load'>): ReactNode {
  const again = { label: 'Повторить', run: () => void load(true) }
  if (error) {
    return (
      <Notice kind="fail" action={again}>
        Не удалось загрузить хостинг: {error}
      </Notice>
    )
  }
  if (!snapshot) return <Progress>Загружаю…</Progress>
  const { state, mode, error: reason, hidesServers } = snapshot.cloud
  switch (state) {
    case 'signed-out':
      return (
        <Notice action={{ label: 'Войти', run: () => openAccount() }}>
          Серверы YeltoCode покупаются на ваш аккаунт YeltoCode. Уже купленные видны только после входа, но работают и
          оплачиваются дальше. Свой сервер можно подключить и без входа.
        </Notice>
      )
    case 'prelaunch':
      return <Notice>Облако YeltoCode скоро откроется. Пока публикуйте на свой сервер.</Notice>
    case 'absent':
      return <Notice>В этой сборке нет облака YeltoCode: публикуйте на свой сервер.</Notice>
    case 'unavailable':
      return (
        <Notice kind="fail" action={again}>
          {(reason || 'Облако YeltoCode не отвечает').replace(/\.$/, '')}. Свои серверы работают как обычно.
          {hidesServers &&
            ' Если у вас есть серверы YeltoCode, их сейчас не видно, но они работают и оплачиваются дальше.'}
        </Notice>
      )
    default:
      return mode === 'sandbox' ? (
        <Notice kind="warn">Облако в тестовом режиме: серверы и оплата ненастоящие.</Notice>
      ) : null
  }
}

function Screen() {
  const hosting = useHosting()
  const { snapshot, jobs, busy, notice, setNotice, payment, setPayment, load, run, refresh, refreshing } = hosting
  // Only where it is shown anybody hears what has come of a payment.
  const [panel, setPanel] = useState<'order' | 'own' | 'top-up' | undefined>(payment ? 'order' : undefined)
  const { cloud, servers = [], publicKey = null } = snapshot ?? {}
  const canOrder = cloud?.state === 'ok'
  const sells = cloud && cloud.state !== 'absent' && cloud.state !== 'prelaunch'
  const usable = servers.filter(isUsable)
  const toggle = (wanted: typeof panel) => setPanel(panel === wanted ? undefined : wanted)

  const onPaid = useCallback(
    (text: string) => {
      setPanel(undefined)
      setNotice(text)
      void load(true)
    },
    [setNotice, load],
  )

  async function onAdded({ runtime }: HostingServer) {
    setPanel(undefined)
    await load()
    // Any other failure stands on the server's card, and a key would not help.
    if (runtime.error !== KEY_REFUSED) return
    setNotice('Сервер добавлен, но не пустил ключ приложения. Добавьте ключ на сервер - инструкция ниже.')
  }

  return (
    <>
      <ScreenActions>
        {canOrder && cloud.wallet && (
          <span {...tip('Баланс облака YeltoCode')}>
            <Badge>{rub(cloud.wallet.available)}</Badge>
          </span>
        )}
        <IconButton icon="refresh" label="Обновить" disabled={refreshing} onClick={refresh} />
      </ScreenActions>
      <div className="hosting-scroll">
        <div className="hosting-page">
          <header>
            <h2>Опубликовать проект в интернет</h2>
            <p>
              Сайт, бот или веб-приложение из папки воркспейса - на ваш сервер, с адресом и HTTPS.{' '}
              {sells && 'Сервер можно заказать здесь же или подключить свой.'}
            </p>
          </header>
          <CloudBanner {...hosting} />
          {notice && <Notice onClose={() => setNotice('')}>{notice}</Notice>}
          <PublishCard
            servers={usable}
            isLooking={usable.some(hosting.isAwaited)}
            jobs={jobs}
            sshAvailable={snapshot?.sshAvailable ?? true}
            onPublished={() => {
              setNotice('')
              void load()
            }}
          />
          <section aria-label="Серверы">
            <header className="hosting-section">
              <h2>Серверы</h2>
              {canOrder && (
                <Button icon="plus" aria-pressed={panel === 'order'} onClick={() => toggle('order')}>
                  Заказать сервер
                </Button>
              )}
              {canOrder && servers.some(({ source }) => source === 'cloud') && (
                <Button aria-pressed={panel === 'top-up'} onClick={() => toggle('top-up')}>
                  Пополнить баланс
                </Button>
              )}
              <Button icon="server" aria-pressed={panel === 'own'} onClick={() => toggle('own')}>
                Подключить свой
              </Button>
            </header>
            {panel === 'order' && canOrder && (
              <OrderPanel
                salesOpen={cloud.salesOpen !== false}
                sandbox={cloud.mode === 'sandbox'}
                payment={payment}
                setPayment={setPayment}
                onDone={onPaid}
              />
            )}
            {panel === 'top-up' && <TopUpPanel onDone={onPaid} />}
            {panel === 'own' && <OwnServerPanel publicKey={publicKey} onAdded={onAdded} />}
            {snapshot && servers.length === 0 && (
              <p className="ui-hint">
                {cloud?.hidesServers
                  ? `${SERVERS_HIDDEN}.`
                  : `Серверов пока нет. ${canOrder ? 'Закажите сервер YeltoCode или подключите' : 'Подключите'} свой VPS на Ubuntu или Debian с доступом по SSH.`}
              </p>
            )}
            {servers.map((server) => (
              <ServerCard key={server.id} server={server} jobs={jobs} busy={busy} run={run} />
            ))}
          </section>
          {publicKey && <KeyCard publicKey={publicKey} />}
        </div>
      </div>
    </>
  )
}

export const HostingView = () => (
  <main className="hosting">
    {knows('hostingSnapshot') ? (
      <Screen />
    ) : (
      <p className="hosting-page">Хостинг появится после обновления приложения.</p>
    )}
  </main>
)
