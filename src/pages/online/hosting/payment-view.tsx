import { useEffect, useState } from 'react'
import { Button, Row } from '#pages/kit/ui'
import { errText, rub } from './format.ts'
import { Failure } from './parts.tsx'
import type { Payment } from './use-hosting.ts'

const PAYMENT_POLL_MS = 3_000
const OPEN_PAYMENTS = ['pending', 'planned', 'creating']

/** The functions are the same at each render: the wait for the payment would begin anew. */
interface Props {
  payment: Payment
  setPayment(payment: null): void
  /** What comes of the payment, before and after it. */
  expected: string
  paid: string
  onDone(text: string): void
  /** The wait has ended, and nothing is paid so far. */
  onUnpaid(told: string): void
}

/** The user pays in the browser; here it shows when he has. */
export function PaymentView({ payment, setPayment, expected, paid, onDone, onUnpaid }: Props) {
  const [error, setError] = useState('')
  const { paymentId, amount, sandbox, confirmationUrl } = payment
  useEffect(() => {
    let timer = setTimeout(ask, PAYMENT_POLL_MS)
    let isShown = true
    async function ask() {
      // A question that fails says nothing about the payment.
      const status = (await yelto.hostingPayment(paymentId).catch(() => undefined))?.status
      if (!isShown) return
      if (!status || OPEN_PAYMENTS.includes(status)) {
        timer = setTimeout(ask, PAYMENT_POLL_MS)
        return
      }
      setPayment(null)
      if (status === 'paid' || status === 'succeeded') onDone(`Оплата прошла. ${paid}`)
      else onUnpaid('Оплата не прошла')
    }
    return () => {
      isShown = false
      clearTimeout(timer)
    }
  }, [paymentId, setPayment, paid, onDone, onUnpaid])

  function cancelWait() {
    setPayment(null)
    // Whoever takes it for cancelled pays for a second one.
    onUnpaid(`Сам платёж не отменён: когда он пройдёт, ${expected.toLowerCase()}.`)
  }

  const confirm = () => yelto.hostingSandboxConfirm(paymentId).catch((failure) => setError(errText(failure)))
  return (
    <>
      <p>К оплате {rub(amount)}.</p>
      {!sandbox && (
        <p className="ui-hint">Оплата открылась в браузере. {expected} сразу после неё, это окно можно не закрывать.</p>
      )}
      <Row>
        {sandbox && (
          <Button kind="primary" onClick={confirm}>
            Подтвердить тестовую оплату
          </Button>
        )}
        {!sandbox && confirmationUrl && (
          <Button onClick={() => void yelto.openExternal(confirmationUrl)}>Открыть оплату ещё раз</Button>
        )}
        <Button kind="link" onClick={cancelWait}>
          Отменить ожидание
        </Button>
      </Row>
      <Failure>{error}</Failure>
    </>
  )
}
