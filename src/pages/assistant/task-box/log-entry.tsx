import { useState } from 'react'
import { Button, tip } from '#pages/kit/ui'
import { AgentFailure } from '#pages/programs/network'
import type { WorkspaceAgentEntry } from '#shared/assistant'

const STATES = {
  sending: { mark: '…', label: 'отправляю' },
  delivered: { mark: '✓', label: 'доставлено' },
  failed: { mark: '✕', label: 'не доставлено' },
}

interface LogEntryProps {
  entry: WorkspaceAgentEntry
  hasPane(paneId: string): boolean
  onShowPane(paneId: string): void
}

export function LogEntry({ entry, hasPane, onShowPane }: LogEntryProps) {
  const [whole, setWhole] = useState(false)
  const pane = ({ paneId, title }: { paneId: string; title: string }, mark?: string | false) => (
    <Button
      kind="quiet"
      size="small"
      disabled={!hasPane(paneId) && 'Терминал уже закрыт'}
      onClick={() => onShowPane(paneId)}
      {...tip('Показать терминал')}
    >
      {mark}
      {title}
    </Button>
  )
  switch (entry.kind) {
    case 'user':
    case 'reply':
      return (
        <li data-kind={entry.kind}>
          <strong>{entry.kind === 'user' ? 'Вы' : 'YeltoAgent'}</strong> <span>{entry.text}</span>
        </li>
      )
    case 'route': {
      const { text, state, error, created } = entry
      const { mark, label } = STATES[state]
      return (
        <li data-kind="route" data-state={state}>
          → {pane(entry, created && 'новый ')}
          <span className="ws-task-text" {...tip(text)}>
            {text}
          </span>
          <span role="img" aria-label={label}>
            {mark}
          </span>
          {error && <small>{error}</small>}
        </li>
      )
    }
    case 'result':
      return (
        <li data-kind="result">
          {pane(entry)}
          <button
            type="button"
            className="ws-task-answer"
            data-whole={whole || undefined}
            onClick={() => setWhole(!whole)}
            {...tip(whole ? 'Свернуть' : 'Развернуть')}
          >
            {entry.text}
          </button>
        </li>
      )
    default:
      return (
        <li data-kind={entry.kind}>
          <AgentFailure text={entry.text} at={entry.at} />
        </li>
      )
  }
}
