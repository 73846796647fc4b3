import { type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { homePane } from '#pages/kit/keyboard'
import { Button, EmptyState, FailedState, Progress, useOccluded } from '#pages/kit/ui'
import { activeTabOf } from '#pages/model/browser'
import type { BrowserPaneState } from '#shared/browser'
import { focusPage, pageOver } from './focus-page.ts'
import { useBounds } from './use-bounds.ts'
import { useView } from './use-view.ts'

/** The common network errors of the engine, whose own texts are for programmers. */
const REASONS: Record<number, string | undefined> = {
  [-6]: 'Такого файла нет.',
  [-7]: 'Сервер не ответил вовремя.',
  [-20]: 'Этот адрес закрыт для веб-страниц.',
  [-21]: 'Сеть сменилась, пока страница открывалась.',
  [-100]: 'Сервер оборвал соединение.',
  [-101]: 'Сервер оборвал соединение.',
  [-102]: 'Сервер не принимает соединений: возможно, он не запущен. Если это ваш сайт, попросите агента запустить его.',
  [-105]: 'Сервера с таким именем нет.',
  [-106]: 'Нет сети.',
  [-107]: 'Сервер не отвечает по https. Если он на вашем компьютере, попробуйте http://.',
  [-109]: 'Этот адрес недоступен из вашей сети.',
  [-111]: 'Прокси не открыл соединение с сайтом.',
  [-118]: 'Сервер не ответил вовремя.',
  [-200]: 'Сертификат выдан другому сайту.',
  [-201]: 'Срок сертификата сайта истёк.',
  [-202]: 'Сертификату сайта нельзя доверять.',
  [-300]: 'Такого адреса не бывает.',
  [-310]: 'Сайт пересылает по кругу.',
  [-312]: 'Этот порт закрыт для веб-страниц.',
  [-324]: 'Сервер закрыл соединение и ничего не прислал.',
  [-400]: 'Эта страница была ответом на отправленную форму. Чтобы увидеть её снова, форму придётся отправить ещё раз.',
}

/** So it ends where a server answers http only, and an address without either gets https. */
const NOBODY_ANSWERS = [-7, -102, -118]

/** Has the keyboard in the place of the page, or the pane's keys would be dead until the user clicks: F5 first of all. */
function Failure({ paneId, children }: { paneId: string; children: ReactNode }) {
  const plaque = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    const element = plaque.current
    const pane = element?.closest('.browser-pane') ?? null
    const focused = document.activeElement
    const isPages = focused === document.body || focused?.matches('iframe')
    if (isPages && homePane() === paneId) focusPage(paneId, pane)
    return () => {
      if (element?.contains(document.activeElement)) setTimeout(focusPage, 0, paneId, pane)
    }
  }, [paneId])
  return (
    <div ref={plaque} className="browser-plaque" tabIndex={-1}>
      {children}
    </div>
  )
}

interface HoleProps {
  state: BrowserPaneState
  /** The window shows the pane. */
  shown: boolean
  fullscreen: boolean
  /** Brings the page over from another window. */
  onClaim(): void
  /** The web page has got the keyboard. */
  onFocus(): void
}

/** The place over which the main process lays the web page, and what stands there when it doesn't. */
export function Hole({ state, shown, fullscreen, onClaim, onFocus }: HoleProps) {
  const { paneId, owned, error, tabs } = state
  const [reason, description] = [error && REASONS[error.code], error?.description || `Ошибка ${error?.code}`]
  const hole = useRef<HTMLDivElement>(null)
  const inSight = shown && owned && !error
  const { coveredByPane, coveredByArea } = useBounds(paneId, hole, { inSight, fullscreen })
  const overlaid = useOccluded() || coveredByArea
  const tab = activeTabOf(state)
  const still = useView(paneId, tab, hole, { owned, inSight, overlaid, coveredByPane })

  // No press on the web page reaches this document; it only sees that the focus lies over the hole.
  const onWindowFocus = useEffectEvent(() => {
    const page = inSight && hole.current && pageOver(hole.current)
    if (page && page === document.activeElement) onFocus()
  })
  useEffect(() => {
    const listener = () => onWindowFocus()
    addEventListener('focus', listener)
    return () => removeEventListener('focus', listener)
  }, [])

  return (
    <div className="browser-body">
      <div ref={hole} className="browser-hole">
        {/* The web page lies over it as soon as there is one. */}
        {inSight && tab?.loading && !still && <Progress>Открываю страницу…</Progress>}
        {still && <img src={still} alt="" draggable={false} />}
      </div>
      {!owned && tabs.length > 0 && (
        <div className="browser-plaque elsewhere">
          <EmptyState
            icon="popout"
            title="Браузер показан в другом окне"
            actions={<Button onClick={onClaim}>Показать здесь</Button>}
          >
            Одна вкладка не может быть видна в двух окнах сразу — она живёт там, где её открыли последней.
          </EmptyState>
        </div>
      )}
      {owned && error && (
        <Failure paneId={paneId}>
          <FailedState
            icon="alert"
            title="Страница не открылась"
            actions={
              <Button icon="refresh" onClick={() => yelto.browserReload(paneId)}>
                Попробовать снова
              </Button>
            }
          >
            {reason ?? description}
            {NOBODY_ANSWERS.includes(error.code) &&
              error.url.startsWith('https:') &&
              ' Если сайт работает без https, наберите адрес с http:// в начале.'}
            {reason && <span className="browser-failed-url">{description}</span>}
            <span className="browser-failed-url">{error.url}</span>
          </FailedState>
        </Failure>
      )}
    </div>
  )
}
