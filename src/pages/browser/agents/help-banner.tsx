import { record } from '#pages/kit/system'
import { Button, Hint } from '#pages/kit/ui'
import type { BrowserPaneState } from '#shared/browser'
import { useSecondsLeft } from './countdown.ts'

interface HelpBannerProps extends Pick<BrowserPaneState, 'paneId' | 'tabs' | 'activeTabId'> {
  request: NonNullable<BrowserPaneState['humanRequest']>
}

/** An agent waits. The banner goes when the main process drops the request. */
export function HelpBanner({ paneId, tabs, activeTabId, request: { reason, until, tabId } }: HelpBannerProps) {
  const left = useSecondsLeft(until)
  const tab = tabs.find(({ id }) => id === tabId)
  const isShown = tab?.id === activeTabId
  function resolve() {
    yelto.browserResolveHuman(paneId).catch((error) => console.error('[browser] ответ агенту не дошёл:', error))
    record('browser_human_done')
  }
  return (
    <div className="browser-strip browser-help" role="alert">
      <span aria-hidden="true">✋</span>
      <div>
        <p>
          <b>Агент просит помочь:</b> {reason}
        </p>
        {tab && isShown && (
          <Hint>
            {tab.agent?.isolated
              ? 'Открыта вкладка агента с отдельными куками: вход здесь останется только у него.'
              : 'Открыта вкладка, в которой работает агент.'}
          </Hint>
        )}
      </div>
      <span className="browser-help-left">{left > 0 ? `${left} с` : 'время вышло'}</span>
      {tab && !isShown && <Button onClick={() => yelto.browserActivateTab(paneId, tab.id)}>Показать вкладку</Button>}
      <Button kind="primary" onClick={resolve}>
        Готово, продолжай
      </Button>
    </div>
  )
}
