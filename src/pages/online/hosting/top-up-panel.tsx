import { useState } from 'react'
import { Button, Field, NumInput, useTellWhenGone } from '#pages/kit/ui'
import { errText } from './format.ts'
import { Failure } from './parts.tsx'
import { PaymentView } from './payment-view.tsx'
import type { Payment } from './use-hosting.ts'

/** What the cloud takes at once, in roubles. */
const AMOUNT = { min: 10, max: 1_000_000 }

/** Puts money on the balance from which rented servers are prolonged. `onDone` is the same function at each render. */
export function TopUpPanel({ onDone }: { onDone(text: string): void }) {
  const [roubles, setRoubles] = useState(500)
  const [payment, setPayment] = useState<Payment | null>(null)
  const [error, setError] = useState('')
  const [sending, setSending] = useState(false)
  const tellWhenGone = useTellWhenGone()

  async function pay() {
    setSending(true)
    setError('')
    try {
      const checkout = await yelto.hostingTopUp(roubles * 100)
      if (checkout?.kind === 'payment') setPayment(checkout)
    } catch (failure) {
      setError(errText(failure))
      tellWhenGone(`Пополнение баланса облака: ${errText(failure)}`)
    } finally {
      setSending(false)
    }
  }

  return (
    <section className="ui-card hosting-card" aria-label="Пополнение баланса">
      {payment ? (
        <PaymentView
          payment={payment}
          setPayment={setPayment}
          expected="Баланс пополнится"
          paid="Баланс облака пополнен."
          onDone={onDone}
          onUnpaid={setError}
        />
      ) : (
        <>
          <div className="hosting-fields">
            <Field label="Сумма, ₽">
              <NumInput {...AMOUNT} live label="Сумма, ₽" value={roubles} onCommit={setRoubles} />
            </Field>
          </div>
          <footer>
            <p className="ui-hint">С баланса облака продлеваются арендованные серверы.</p>
            <Button kind="primary" disabled={sending} onClick={pay}>
              {sending ? 'Оформляю…' : 'Перейти к оплате'}
            </Button>
          </footer>
        </>
      )}
      <Failure>{error}</Failure>
    </section>
  )
}
