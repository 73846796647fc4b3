import { tokensCounted } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { Badge, Button, EditableLabel, FIRST_CLICK_ONLY, tip } from '#pages/kit/ui'
import { modelLabel } from '#pages/model/agent-options'
import { threadTitle, useThreads } from '#pages/model/chats'
import type { ChatEngineId, ChatMeta, ChatStatus } from '#shared/programs/chats'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { Workspace } from '#shared/window/state'
import { EngineSelect } from '../engines/engine-select.tsx'
import { newThread } from '../new-thread.ts'

const STATUS_LABEL: Partial<Record<ChatStatus, { label: string; tone?: 'run' | 'warn' | 'fail' }>> = {
  working: { label: 'Работает', tone: 'run' },
  needs_you: { label: 'Ждёт вас', tone: 'warn' },
  error: { label: 'Ошибка', tone: 'fail' },
  stopped: { label: 'Остановлен' },
}

function EngineChip({ engine, model }: { engine: ChatEngineId; model?: string }) {
  const name = HARNESS_CAPS[engine].short
  const label = modelLabel(engine, model)
  return (
    <span className="thread-fact thread-engine" {...tip(`Движок: ${name}${label && ` · ${label}`}`)}>
      <Icon name={engine} size={13} />
      <span>{(HARNESS_CAPS[engine].model && label) || name}</span>
    </span>
  )
}

interface ThreadBarProps {
  thread: ChatMeta
  workspace: Workspace | undefined
  root: string
  status: ChatStatus
  model: string | undefined
  tokens: number
  engineLocked: boolean
  onEngine(engine: ChatEngineId): void
  changesOpen: boolean
  onToggleChanges(): void
}

export function ThreadBar({ thread, workspace, root, status, model, tokens, changesOpen, ...bar }: ThreadBarProps) {
  const word = STATUS_LABEL[status]
  return (
    <header className="thread-bar">
      <span className="thread-fact" {...tip(root)}>
        <Icon name="folder" size={13} />
        <span>{workspace?.name ?? (thread.workspaceId ? 'Воркспейс удалён' : 'Без папки')}</span>
      </span>
      {thread.gitBranch && (
        <span className="thread-fact thread-branch" {...tip('Ветка git')}>
          <Icon name="branch" size={13} />
          <span>{thread.gitBranch}</span>
        </span>
      )}
      <div className="thread-name">
        <EditableLabel
          value={threadTitle(thread)}
          title="Название треда — двойной клик, чтобы переименовать"
          onSubmit={(title) => useThreads.getState().rename(thread.id, title)}
        />
        {word && <Badge tone={word.tone}>{word.label}</Badge>}
      </div>
      <EngineSelect bare value={thread.engine} disabled={bar.engineLocked} onChange={bar.onEngine} />
      <EngineChip engine={thread.engine} model={model} />
      {tokens > 0 && (
        <span className="thread-fact thread-usage" {...tip('Токенов за беседу')}>
          {tokensCounted(tokens)}
        </span>
      )}
      <div className="thread-actions">
        <Button
          kind="quiet"
          size="small"
          icon="plus"
          className="chat-chip"
          aria-label="Новый тред"
          onClick={() => newThread(workspace)}
          {...FIRST_CLICK_ONLY}
          {...tip('Новый тред в этой же папке')}
        >
          <span>Новый тред</span>
        </Button>
        <Button
          kind="quiet"
          size="small"
          icon="diff"
          className="chat-chip"
          aria-label="Изменения"
          aria-pressed={changesOpen}
          disabled={!root && 'У беседы нет папки проекта'}
          onClick={bar.onToggleChanges}
          {...tip(changesOpen ? 'Скрыть панель изменений' : 'Что изменилось в папке за беседу')}
        >
          <span>Изменения</span>
        </Button>
      </div>
    </header>
  )
}
