import { useEffect, useState } from 'react'
import { Button, Field, Notice, Picker, Progress, TextInput, useTellWhenGone } from '#pages/kit/ui'
import {
  type BillingMode,
  type HostingPlan,
  hostingLocationName,
  hostingLocationNote,
  priceAt,
  RENEWED_FROM_BALANCE,
} from '#shared/online/hosting'
import { errText, gigabytes, rub } from './format.ts'
import { Failure } from './parts.tsx'
import { PaymentView } from './payment-view.tsx'
import type { Payment } from './use-hosting.ts'

interface Props {
  salesOpen: boolean
  sandbox: boolean
  payment: Payment | null
  setPayment(payment: Payment | null): void
  /** The same function at each render, like `setPayment`: the wait for the payment would begin anew. */
  onDone(text: string): void
}

function PlanTile({ plan, chosen, onChoose }: { plan: HostingPlan; chosen: boolean; onChoose(): void }) {
  const { name, cpu, memoryMb, diskGb, prices = {}, monthlyPrice } = plan
  const all = [monthlyPrice, ...Object.values(prices).map((price) => price.monthlyPrice)]
  return (
    <button type="button" className="hosting-plan" aria-pressed={chosen} onClick={onChoose}>
      <b>{name}</b>
      <span>
        {cpu} vCPU · {gigabytes(memoryMb)} ГБ · {diskGb} ГБ
      </span>
      <span>
        {Object.keys(prices).length > 1 && 'от '}
        {rub(Math.min(...all))}/мес
      </span>
    </button>
  )
}

/** Rents a server from the cloud. */
export function OrderPanel({ salesOpen, sandbox, payment, setPayment, onDone }: Props) {
  const [plans, setPlans] = useState<readonly HostingPlan[]>()
  const [planId, setPlanId] = useState('')
  const [billing, setBilling] = useState<BillingMode>('monthly')
  const [location, setLocation] = useState('')
  const [hostname, setHostname] = useState('yelto-apps')
  const [error, setError] = useState('')
  const [sending, setSending] = useState(false)
  const tellWhenGone = useTellWhenGone()
  const plan = plans?.find(({ id }) => id === planId)

  function choose(next: HostingPlan | undefined, wanted = location) {
    setPlanId(next?.id ?? '')
    setLocation(next?.locations.includes(wanted) ? wanted : (next?.locations[0] ?? ''))
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, as the panel opens
  useEffect(() => {
    yelto.hostingPlans().then(
      (loaded) => {
        setPlans(loaded)
        choose(loaded[0], '')
      },
      (failure) => setError(errText(failure)),
    )
  }, [])

  async function order() {
    if (!plan) return
    setSending(true)
    setError('')
    try {
      const checkout = await yelto.hostingOrder({ planId: plan.id, billingMode: billing, location, hostname })
      if (checkout?.kind === 'payment') setPayment(checkout)
      else onDone('Сервер заказан с баланса и создаётся - появится в списке через пару минут.')
    } catch (failure) {
      setError(errText(failure))
      tellWhenGone(`Заказ сервера ${hostname}: ${errText(failure)}`)
    } finally {
      setSending(false)
    }
  }

  if (payment) {
    return (
      <section className="ui-card hosting-card" aria-label="Оплата сервера">
        <PaymentView
          payment={payment}
          setPayment={setPayment}
          expected="Сервер создастся"
          paid="Сервер создаётся - появится в списке через пару минут."
          onDone={onDone}
          onUnpaid={setError}
        />
      </section>
    )
  }
  const { hourlyPrice, monthlyPrice } = plan ? priceAt(plan, location) : {}
  const locationNote = hostingLocationNote(location)
  const price = billing === 'hourly' ? `${rub(hourlyPrice)} в час` : `${rub(monthlyPrice)} в месяц`
  return (
    <section className="ui-card hosting-card" aria-label="Заказ сервера">
      {!salesOpen && <Notice kind="warn">Продажа серверов ещё закрыта.</Notice>}
      {!plans && !error && <Progress>Загружаю тарифы…</Progress>}
      {plans?.length === 0 && <p>Свободных тарифов сейчас нет.</p>}
      {plan && (
        <>
          <div className="hosting-plans">
            {plans?.map((one) => (
              <PlanTile key={one.id} plan={one} chosen={one === plan} onChoose={() => choose(one)} />
            ))}
          </div>
          <div className="hosting-fields">
            <Field label="Оплата">
              <Picker<BillingMode>
                label="Оплата"
                value={billing}
                options={[
                  { value: 'monthly', label: 'помесячно' },
                  { value: 'hourly', label: 'почасово' },
                ]}
                onChange={setBilling}
              />
            </Field>
            <Field label="Где">
              <Picker
                label="Где"
                value={location}
                options={plan.locations.map((value) => ({ value, label: hostingLocationName(value) }))}
                onChange={setLocation}
              />
            </Field>
            <Field label="Имя сервера">
              <TextInput label="Имя сервера" value={hostname} onChange={(text) => setHostname(text.toLowerCase())} />
            </Field>
          </div>
          {locationNote && <p className="ui-hint">{locationNote}</p>}
          {!sandbox && <p className="ui-hint">{RENEWED_FROM_BALANCE}</p>}
          <footer>
            <p className="ui-hint">
              Ключ приложения добавится на сервер сам.{' '}
              {sandbox ? 'Тестовый режим: деньги не списываются.' : 'Деньги спишутся с баланса, недостающее - картой.'}
            </p>
            <Button kind="primary" disabled={sending || (!salesOpen && 'Продажа серверов ещё закрыта')} onClick={order}>
              {sending ? 'Оформляю…' : `Заказать за ${price}`}
            </Button>
          </footer>
        </>
      )}
      <Failure>{error}</Failure>
    </section>
  )
}
