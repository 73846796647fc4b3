import { comboHint } from '#pages/kit/hotkeys'
import { record } from '#pages/kit/system'
import { Button, IconButton, tip } from '#pages/kit/ui'
import type { BrowserPaneState } from '#shared/browser'
import { useSecondsLeft } from './countdown.ts'

const TAKE_OVER =
  'Забрать управление: очередь команд агента снимается, и 30 секунд он сюда не лезет. Ввод мышью и клавиатурой работает всегда.'

/** Says that an agent moves the page, and takes it away from him. */
export function AgentControls({ state: { paneId, agentBusy, agentBlockedUntil } }: { state: BrowserPaneState }) {
  const left = useSecondsLeft(agentBlockedUntil)
  function takeOver() {
    yelto.browserTakeOver(paneId).catch((error) => console.error('[browser] управление не перехвачено:', error))
    record('browser_take_over')
  }
  return (
    <>
      {agentBusy && (
        <span className="browser-agent" role="status" {...tip('Агент сейчас ходит по этой странице')}>
          <span className="browser-agent-text">агент управляет</span>
        </span>
      )}
      {(agentBusy || left > 0) && (
        <Button
          size="small"
          {...tip(left > 0 ? `Управление у вас. Агент вернётся через ${left} с` : TAKE_OVER)}
          onClick={takeOver}
        >
          {left > 0 ? `Вы управляете · ${left} с` : 'Перехватить'}
        </Button>
      )}
    </>
  )
}

export function togglePick({ paneId, picking }: BrowserPaneState): void {
  if (picking) yelto.browserPickCancel(paneId)
  else {
    yelto.browserPick(paneId)
    record('browser_pick')
  }
}

export function PickButton({ state }: { state: BrowserPaneState }) {
  const hint = `Указать агенту на элемент (${comboHint('Ctrl+Shift+C')}).\nМожно и правым кликом по элементу.`
  return (
    <IconButton
      icon="pick"
      label="Указать элемент"
      className="browser-spare"
      {...tip(state.picking ? 'Наведите на элемент и кликните. Esc — отменить' : hint)}
      pressed={state.picking === true}
      disabled={!state.owned && 'Откройте эту вкладку, чтобы указать элемент'}
      onClick={() => togglePick(state)}
    />
  )
}
