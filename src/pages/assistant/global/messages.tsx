import { Icon } from '#pages/kit/icons'
import { Button, IconButton, tip } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { useMissingPrograms } from '#pages/model/programs'
import { useSettingsStore } from '#pages/model/settings'
import { useAgentActivity, useAgentStatusStore } from '#pages/model/statuses'
import { gotoPane, gotoWorkspace, useStore } from '#pages/model/workspaces'
import { AgentFailure } from '#pages/programs/network'
import { Markdown } from '#pages/team/chats'
import type { GlobalMessage, GlobalTask, GlobalTaskState } from '#shared/assistant'
import { loginAskedBy } from '#shared/programs/harness'
import { globalAction } from './store.ts'

const STATES: Record<GlobalTaskState, string> = {
  queued: 'В очереди',
  running: 'Агент работает',
  done: 'Готово',
  failed: 'Не выполнено',
  cancelled: 'Отменено',
  interrupted: 'Прервано',
}

/** An answer that fails because the program is not installed says no more than that. */
function OtherEngine() {
  const engine = useSettingsStore(({ settings }) => settings.yeltEngine)
  const isMissing = useMissingPrograms()
  if (!isMissing(engine)) return null
  return (
    <Button kind="link" onClick={() => openSettings('yelt')}>
      Выбрать другой движок
    </Button>
  )
}

interface MessageProps {
  message: GlobalMessage
  /** It reports a task that has failed. */
  failed: boolean
  /** Says again what the user said last; only the newest message has it. */
  repeat: (() => void) | undefined
}

export function Message({ message, failed, repeat }: MessageProps) {
  const { kind, text } = message
  const body = <Markdown text={text} />
  switch (kind) {
    case 'user':
      return <div className="global-user">{body}</div>
    case 'assistant':
      return (
        <div className="global-assistant">
          <Icon name="prompt" />
          <div>
            {body}
            <IconButton
              icon="copy"
              label="Копировать ответ"
              onClick={() => globalAction(() => yelto.clipboardWrite(text))}
            />
          </div>
        </div>
      )
    case 'error':
      return (
        <div className="global-error">
          {repeat && loginAskedBy(text) ? <AgentFailure text={text} at={message.at} repeat={repeat} /> : body}
          {repeat && <OtherEngine />}
        </div>
      )
    case 'workspace-result':
      return (
        <details className="global-result">
          <summary>
            <Icon name={failed ? 'info' : 'check'} size={14} /> Ответ агента · {message.workspaceName}
          </summary>
          {body}
        </details>
      )
    case 'note':
      return (
        <p className="global-note">
          <Icon name="memory" size={14} /> {text}
        </p>
      )
  }
}

/** The terminals that hold the task up, until the user has answered them there or, say, their limit has ended. */
function Waiting({ workspaceId }: { workspaceId: string }) {
  const activity = useAgentActivity()
  const { statuses } = useAgentStatusStore.getState()
  return activity
    .filter(({ status, workspace }) => status === 'waiting' && workspace.id === workspaceId)
    .map(({ pane: { id, title } }) => {
      const { error } = statuses[id] ?? {}
      return (
        <Button key={id} kind="quiet" size="small" onClick={() => gotoPane(workspaceId, id)}>
          {`«${title}» ${error ? `остановился: ${error}` : 'ждёт вашего ответа'} ↗`}
        </Button>
      )
    })
}

export function TaskCard({ task: { workspaceId, workspaceName, text, state, error, asks } }: { task: GlobalTask }) {
  const isThere = useStore(({ workspaces }) => workspaces.some(({ id }) => id === workspaceId))
  return (
    <article className="global-task" data-state={state}>
      <header>
        <button
          type="button"
          className="global-task-place"
          disabled={!isThere}
          onClick={() => gotoWorkspace(workspaceId)}
          {...tip('Открыть воркспейс')}
        >
          <Icon name="folder" size={14} /> {workspaceName} {isThere ? '↗' : '· удалён'}
        </button>
        <small>{asks ? 'Задал вам вопрос' : STATES[state]}</small>
      </header>
      <p>{text}</p>
      {state === 'running' && <Waiting workspaceId={workspaceId} />}
      {error && <small className="global-task-error">{error}</small>}
    </article>
  )
}
