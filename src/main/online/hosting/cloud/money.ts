import { objectOrEmpty, onlyObjects, text } from '#shared/base'
import { type HostingCheckout, type HostingPlan, isPaymentPage, type OrderRequest } from '#shared/online/hosting'
import { CloudError, HostError } from '../errors.ts'
import { type Cloud, newKey } from './client.ts'
import type { Overview } from './overview.ts'

const INTENT_MS = 1_800_000
const HOSTNAME = /^[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/
const PAYMENT_ID = /^[\da-f-]{36}$/i
/** 10 ₽ and 1,000,000 ₽, in kopecks. */
const [LEAST, MOST] = [1_000, 100_000_000]
/** A payment with one of these has not ended. */
const OPEN_PAYMENTS = ['pending', 'planned', 'creating']

/** What the user wants to pay for: a repeat after a failure is the same request to the cloud. */
interface MoneyIntent {
  key: string
  at: number
  quoteId?: string
  /** The servers that were there before; nothing when the cloud did not tell. */
  before?: ReadonlySet<string>
}

export interface MoneyDeps {
  cloud: Cloud['cloud']
  overview: Overview
  publicKey(): Promise<string>
  openUrl(address: string): void
  paymentHosts: readonly string[]
}

export function createMoney({ cloud, overview, publicKey, openUrl, paymentHosts }: MoneyDeps) {
  const intents = new Map<string, MoneyIntent>()
  /** The names of the servers that were ordered in this run, also of those that are still to be paid for. */
  const ordered = new Set<string>()

  function intent(fingerprint: string): MoneyIntent {
    for (const [known, { at }] of intents) if (Date.now() - at > INTENT_MS) intents.delete(known)
    const found = intents.get(fingerprint) ?? { key: newKey(), at: Date.now() }
    intents.set(fingerprint, found)
    return found
  }

  const services = () => overview.value()?.services

  function checkoutOf(payment: unknown): HostingCheckout {
    const { id, amount, confirmationUrl, mode } = objectOrEmpty(payment)
    // Taken for done, it would be a new order the next time.
    if (!id) throw new CloudError('NO_PAYMENT', 'Облако вернуло ошибку')
    // The user is led only to a payment page, now and when he opens it again.
    const page = isPaymentPage(text(confirmationUrl), paymentHosts) ? text(confirmationUrl) : ''
    if (page) openUrl(page)
    return {
      kind: 'payment',
      paymentId: text(id),
      amount: Number(amount) || 0,
      confirmationUrl: page,
      sandbox: mode === 'sandbox',
    }
  }

  function checkPayment(id: string) {
    if (!PAYMENT_ID.test(id)) throw new HostError('INVALID_PAYMENT', 'Некорректный платёж')
  }

  return {
    /** The account has changed, and the next one must not pay for the order of this one. */
    forget() {
      intents.clear()
      ordered.clear()
    },

    hasOrdered: (hostname: string): boolean => ordered.has(hostname),

    plans: async (): Promise<HostingPlan[]> => {
      const answer = await cloud('/v1/catalog')
      return onlyObjects(Array.isArray(answer) ? answer : objectOrEmpty(answer).plans) as unknown as HostingPlan[]
    },

    async order({ planId, billingMode, location, ...given }: OrderRequest): Promise<HostingCheckout> {
      const hostname = given.hostname.toLowerCase()
      if (!HOSTNAME.test(hostname)) throw new HostError('INVALID_HOSTNAME', 'Имя сервера: латиница, цифры и дефис')
      const sshKeys = [await publicKey()]
      ordered.add(hostname)
      const fingerprint = ['order', planId, billingMode, location, hostname].join('|')
      const wanted = intent(fingerprint)
      if (!wanted.quoteId) {
        await overview.load(true)
        // While the cloud fails, only what it said earlier is known.
        const known = overview.state().state === 'ok' ? services() : undefined
        wanted.before = known && new Set(known.map(({ serviceId }) => serviceId))
        const body = { planId, billingMode, location, hostname, backup: false, sshKeys }
        wanted.quoteId = text(objectOrEmpty(await cloud('/v1/quotes', { method: 'POST', body })).id)
      }
      const body = { quoteId: wanted.quoteId }
      let answer: Record<string, unknown>
      try {
        answer = objectOrEmpty(await cloud('/v1/orders/checkout', { method: 'POST', body, idempotent: wanted.key }))
      } catch (error) {
        if (!(error instanceof CloudError) || error.code !== 'UNAVAILABLE') throw error
        // The answer may have been lost on its way. A server of this name that was there before proves nothing.
        await overview.load(true)
        const { before } = wanted
        const made = before && services()?.find((one) => one.hostname === hostname && !before.has(one.serviceId))
        if (!made) throw error
        intents.delete(fingerprint)
        return { kind: 'order', serviceId: made.serviceId }
      }
      overview.drop()
      const checkout: HostingCheckout =
        answer.kind === 'order'
          ? { kind: 'order', serviceId: text(objectOrEmpty(answer.service).id) }
          : checkoutOf(answer.payment)
      intents.delete(fingerprint)
      return checkout
    },

    async topUp(amount: number): Promise<HostingCheckout> {
      if (!Number.isInteger(amount) || amount < LEAST || amount > MOST) {
        throw new HostError('INVALID_AMOUNT', 'Сумма пополнения от 10 ₽')
      }
      const fingerprint = `topup|${amount}`
      const idempotent = intent(fingerprint).key
      const checkout = checkoutOf(await cloud('/v1/payments/intent', { method: 'POST', body: { amount }, idempotent }))
      intents.delete(fingerprint)
      return checkout
    },

    async payment(id: string): Promise<{ status: string }> {
      checkPayment(id)
      const status = text(objectOrEmpty(await cloud(`/v1/payments/${id}`)).status)
      if (!OPEN_PAYMENTS.includes(status)) overview.drop()
      return { status }
    },

    async sandboxConfirm(id: string): Promise<void> {
      checkPayment(id)
      await cloud('/v1/payments/sandbox-confirm', { method: 'POST', body: { paymentId: id } })
      overview.drop()
    },
  }
}
