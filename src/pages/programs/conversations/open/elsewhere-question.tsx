import { Button } from '#pages/kit/ui'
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
  return (
    <div className="session-question" role="alertdialog" aria-label={text}>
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
