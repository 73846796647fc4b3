import { useEffect, useEffectEvent } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, IconButton, tip } from '#pages/kit/ui'
import type { BrowserPaneState, PickView } from '#shared/browser'
import { insertPickMention, pickTargetTitle } from './pick-target.ts'
import { pickLabel } from './pick-words.ts'

const INSERTED_MS = 4000

interface ChipProps {
  paneId: string
  pick: PickView
  flashNote(text: string, ms: number): void
}

function Chip({ paneId, pick, flashNote }: ChipProps) {
  const { id, selector, source, component } = pick
  const label = pickLabel(pick)
  const hints = [
    `${id}: ${label}`,
    selector,
    source || (component && `<${component}>`),
    'Клик — вставить упоминание в терминал агента ещё раз',
  ]

  function insertAgain() {
    const target = insertPickMention(paneId, pick)
    const refusal = 'Некуда вставить: в этом воркспейсе нет панели с агентом.'
    flashNote(target ? `${id} → «${target.title}»: ${label}` : refusal, INSERTED_MS)
  }

  return (
    <span className="browser-pick">
      <button
        type="button"
        {...tip(hints.filter(Boolean).join('\n'))}
        onPointerEnter={() => yelto.browserPickFlash(paneId, id)}
        onClick={insertAgain}
      >
        <b>{id}</b> <span className="browser-pick-label">{label}</span>
      </button>
      <IconButton
        icon="close"
        size={11}
        label={`Забыть ${id}`}
        {...tip('Забыть этот элемент')}
        onClick={() => yelto.browserPickClear(paneId, id)}
      />
    </span>
  )
}

/** Escape ends the mode wherever the keyboard is in the window. */
function PickHint({ paneId }: { paneId: string }) {
  const cancel = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    yelto.browserPickCancel(paneId)
  })
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => cancel(event)
    addEventListener('keydown', onKeyDown, true)
    return () => {
      removeEventListener('keydown', onKeyDown, true)
      // The pane may have gone with its mode still on.
      yelto.browserPickCancel(paneId)
    }
  }, [paneId])
  return (
    <>
      <Icon name="pick" size={14} />
      <span>
        Наведите на элемент и кликните — <b>Esc</b> отменить
      </span>
    </>
  )
}

interface PicksStripProps {
  state: BrowserPaneState
  flashNote(text: string, ms: number): void
}

export function PicksStrip({ state: { paneId, picking, picks = [] }, flashNote }: PicksStripProps) {
  if (!picking && picks.length === 0) return null
  const target = pickTargetTitle(paneId)
  return (
    <div className="browser-strip browser-picks">
      {picking ? (
        <PickHint paneId={paneId} />
      ) : (
        <span className="browser-picks-title">
          {target === undefined ? 'Агента в этом воркспейсе нет. Указано:' : `Показано агенту «${target}»:`}
        </span>
      )}
      {picks.map((pick) => (
        <Chip key={pick.id} paneId={paneId} pick={pick} flashNote={flashNote} />
      ))}
      {picks.length > 1 && (
        <Button
          kind="quiet"
          size="small"
          {...tip('Забыть все указанные элементы')}
          onClick={() => yelto.browserPickClear(paneId)}
        >
          очистить
        </Button>
      )}
    </div>
  )
}
