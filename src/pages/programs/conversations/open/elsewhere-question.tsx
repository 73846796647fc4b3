import { type KeyboardEvent, useEffect, useRef } from 'react'
import { isInField, isWriting } from '#pages/kit/keyboard'
import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import type { SessionListRow } from '#shared/programs/conversations'
import { providerLabel } from '../programs.ts'
import type { Asking, OpenActions } from './use-opening.ts'
import './elsewhere-question.css'

interface Props {
  row: SessionListRow
  asking: Asking
  actions: OpenActions
}

/** Another workspace holds the conversation: nobody is taken there unasked. */
export function ElsewhereQuestion({ row, asking, actions }: Props) {
  const { archived, workspaceName, switchAgent, provider } = asking
  const place = `${archived ? 'В архивном воркспейсе' : 'Открыта в'} «${workspaceName}»`
  const text = switchAgent ? `${place} — переключить на ${providerLabel(provider)}?` : place
  const question = useRef<HTMLDivElement>(null)
  // The press on the row has left the keyboard with the active pane, which the user's answer is not for.
  useEffect(() => {
    if (!isInField() && !isWriting()) question.current?.querySelector('button')?.focus({ preventScroll: true })
  }, [])

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    actions.dismissAsk()
  }

  return (
    // It opens where the row's own buttons have just been.
    <div
      ref={question}
      className="session-question"
      role="alertdialog"
      aria-label={text}
      onKeyDown={onKeyDown}
      {...AIMED_CLICKS_ONLY}
    >
      <span>{text}</span>
      <Button size="small" kind="primary" onClick={() => void actions.open(row, provider, true)}>
        {archived ? 'Открыть там' : 'Перейти'}
      </Button>
      <Button size="small" kind="quiet" onClick={actions.dismissAsk}>
        Отмена
      </Button>
    </div>
  )
}
