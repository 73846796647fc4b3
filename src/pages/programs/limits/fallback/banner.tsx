import { useEffect, useState } from 'react'
import { AIMED_CLICKS_ONLY, Badge, Button, tip } from '#pages/kit/ui'
import { mayRestart } from '#pages/model/statuses'
import { fmtWhen } from '#shared/base'
import type { FallbackCandidate, LimitFallbackOffer, Refusal } from '#shared/programs/limits'
import { useLimitFallbackStore } from './store.ts'
import { blockedReason, offerTitle, statusText } from './texts.ts'
import './banner.css'

const BADGES: Readonly<Partial<Record<string, string>>> = {
  'available-unverified': 'не проверен',
  'available-paid': 'за кредиты',
}
const UNMOVED = 'Не удалось выполнить переключение. Исходная история сохранена.'
const NOT_RESTARTED = 'История перенесена. Перезапустите эту панель, чтобы продолжить.'

const refusal = (error: string) => (): Refusal => ({ ok: false, error })
const ignored = () => {} // the offer still stands there, and with it the button

/** What the banner's buttons do, and why the last one did not work. */
function useAnswers(paneId: string, id = '') {
  const [error, setError] = useState('')
  const [busy, setBusy] = useState(false)
  // What failed at the last limit says nothing of the next one.
  useEffect(() => void (id && setError('')), [id])
  return {
    error,
    busy,
    async goOn(candidateId: string) {
      setBusy(true)
      setError('')
      if (!(await mayRestart(paneId))) return setBusy(false)
      const result = await yelto.limitFallbackContinue(paneId, id, candidateId).catch(refusal(UNMOVED))
      if (result?.ok === false) setError(result.error || 'Не удалось продолжить.')
      else if (!result?.restarted) setError(NOT_RESTARTED)
      setBusy(false)
    },
    async wait() {
      setError('')
      const result = await yelto.limitFallbackWait(paneId, id).catch(refusal(''))
      if (!result?.ok) setError(result?.error || 'Ожидание недоступно.')
    },
    checkAgain() {
      setError('')
      yelto.limitFallbackRefresh(paneId, id).catch(() => setError('Проверка недоступна.'))
    },
    cancelAuto: () => void yelto.limitFallbackCancelAuto(paneId, id).catch(ignored),
    cancelWait: () => void yelto.limitFallbackCancelWait(paneId, id).catch(ignored),
    close() {
      setError('')
      if (id) yelto.limitFallbackDismiss(paneId, id).catch(ignored)
    },
  }
}

type Answers = ReturnType<typeof useAnswers>

/** The present time, read anew each second while something counts down. */
function useSeconds(counting: boolean): number {
  const [, tick] = useState(0)
  useEffect(() => {
    if (!counting) return undefined
    const timer = setInterval(() => tick((count) => count + 1), 1000)
    return () => clearInterval(timer)
  }, [counting])
  return Date.now()
}

interface PartProps {
  offer: LimitFallbackOffer
  answers: Answers
  /** The conversation is being moved. */
  moving: boolean
}

function Place({ candidate, offer, answers, moving }: PartProps & { candidate: FallbackCandidate }) {
  const { id, label, availability } = candidate
  const chosen = id === offer.choice
  const badge = BADGES[availability?.status ?? '']
  return (
    <Button
      kind={chosen ? 'primary' : 'plain'}
      disabled={moving}
      onClick={() => answers.goOn(id)}
      {...tip(availability?.message ?? label)}
    >
      {moving && chosen ? 'Переключаю…' : `Продолжить: ${label}`}
      {badge && <Badge>{badge}</Badge>}
    </Button>
  )
}

function Buttons({ offer, answers, moving }: PartProps) {
  const { candidates, status, choice, autoAt, waitAt, limit } = offer
  const { resetsAt = 0 } = limit
  return (
    <>
      {candidates.map(
        (candidate) =>
          candidate.status === 'ready' && (
            <Place key={candidate.id} candidate={candidate} offer={offer} answers={answers} moving={moving} />
          ),
      )}
      {autoAt && <Button onClick={answers.cancelAuto}>Отмена</Button>}
      {resetsAt > Date.now() && !waitAt && (
        <Button kind={choice === 'wait' ? 'primary' : 'plain'} disabled={moving} onClick={answers.wait}>
          Ждать до {fmtWhen(resetsAt)}
        </Button>
      )}
      {waitAt && <Button onClick={answers.cancelWait}>Отменить ожидание</Button>}
      {status === 'blocked' && (
        <Button disabled={moving} onClick={answers.checkAgain}>
          Проверить снова
        </Button>
      )}
    </>
  )
}

/** Why the conversation cannot go on in the other places. */
function Blocked({ offer: { candidates, status } }: { offer: LimitFallbackOffer }) {
  const blocked = status === 'checking' ? [] : candidates.filter((candidate) => candidate.status !== 'ready')
  if (blocked.length === 0) return null
  const reasons = blocked.map((place) => `${place.label}: ${blockedReason(place)}`)
  return <div className="limit-banner-details">{reasons.join(' · ')}</div>
}

/** Stands over a terminal whose agent hit its usage limit, and says how it can go on. */
export function LimitFallbackBanner({ paneId }: { paneId: string }) {
  const offer = useLimitFallbackStore(({ offers }) => offers.find((open) => open.paneId === paneId))
  const answers = useAnswers(paneId, offer?.id)
  const now = useSeconds(offer?.autoAt !== undefined)
  const { error, busy } = answers
  if (!offer && !error) return null
  const moving = busy || offer?.status === 'switching'
  const state = error || (offer && statusText(busy ? { ...offer, status: 'switching' } : offer, now))
  return (
    // A press on its buttons leaves the keyboard to the terminal.
    <div className="limit-banner" role="status" aria-live="polite" onMouseDown={(event) => event.preventDefault()}>
      <div className="limit-banner-text">
        <b>{offer ? offerTitle(offer) : 'Продолжение беседы'}</b>
        {state && <span>{state}</span>}
        {offer && <Blocked offer={offer} />}
      </div>
      <div className="limit-banner-buttons" {...AIMED_CLICKS_ONLY}>
        {offer && <Buttons offer={offer} answers={answers} moving={moving} />}
        <Button kind="quiet" aria-label="Закрыть предложение" disabled={moving} onClick={answers.close}>
          Закрыть
        </Button>
      </div>
    </div>
  )
}
