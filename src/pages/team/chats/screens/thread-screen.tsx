import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { ofWindow } from '#pages/kit/system'
import { EmptyState, ErrorBoundary, type Load, replaceText, useHomeField, useLoad } from '#pages/kit/ui'
import { useAttachments, useChatSessions, useChatStatus, useChatView, useThreads } from '#pages/model/chats'
import { useStore } from '#pages/model/workspaces'
import { ChangesPanel } from '#pages/project/git'
import { cut } from '#shared/base'
import type { ChatEngineId, ChatMeta } from '#shared/programs/chats'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { TaskChat } from '#shared/team/tasks'
import type { Decide } from '../cards/card.tsx'
import { Composer, type ComposerProps } from '../composer/composer.tsx'
import { isTaskChat, workspaceOf } from '../task-chats.ts'
import { ChatTranscript, isBusy } from '../transcript/transcript.tsx'
import { chatTokens } from '../usage.ts'
import { chosenAfterPlan, implementPlan } from './implement-plan.ts'
import { NotRead } from './not-read.tsx'
import { Suggestions } from './suggestions.tsx'
import { ThreadBar } from './thread-bar.tsx'
import { untoldError } from './untold-error.ts'
import { Welcome } from './welcome.tsx'

// The transcript follows the view and the composer the draft, each by itself: neither a streamed piece nor a key
// draws the rest of the screen again.

/** The placeholder has one line: a longer name would push its end out of sight. */
const PLACEHOLDER_NAME = 32

const SUGGESTIONS = [
  'Объясни, как устроен этот проект: точки входа, главные модули, где что лежит',
  'Найди всё, что похоже на TODO и незакрытые заглушки, и предложи, с чего начать',
  'Что изменилось в последних коммитах и нет ли там подозрительных мест?',
]

interface TranscriptProps {
  thread: ChatMeta
  root: string
  /** The composer's, which gets the keyboard back from a button that goes away. */
  input: RefObject<HTMLTextAreaElement | null>
}

function ThreadTranscript({ thread, root, input }: TranscriptProps) {
  const { id, readOnly } = thread
  const view = useChatView(id)
  const truncated = useChatSessions((store) => store.truncated[id] ?? false)
  const loading = useChatSessions((store) => store.loading[id])
  const notRead = useChatSessions((store) => store.notRead[id])
  const decide = useCallback<Decide>(
    (requestId, decision) => {
      void useChatSessions.getState().decide(id, requestId, decision)
      input.current?.focus()
    },
    [id, input],
  )
  const mode = chosenAfterPlan(thread) ?? 'acceptEdits'
  const implement = useCallback((message: string) => implementPlan(id, message, mode), [id, mode])

  return (
    <ChatTranscript
      // A load puts rows before those that were there: it is drawn from its end again.
      key={loading ? 'loading' : 'loaded'}
      root={root}
      view={view}
      truncated={truncated}
      empty={
        !loading &&
        (notRead ? (
          <NotRead chatId={id} />
        ) : isTaskChat(thread) ? (
          <EmptyState title="Агент ещё не начал">
            Задача ждёт запуска на доске или места среди работающих агентов. Здесь можно её уточнить.
          </EmptyState>
        ) : (
          <Welcome text="Спросите о коде, приложите файл или скриншот. Правки агент показывает диффом, опасные действия — спрашивает.">
            <Suggestions texts={SUGGESTIONS} onPick={(text) => replaceText(input.current, text)} />
          </Welcome>
        ))
      }
      decide={decide}
      implement={readOnly ? undefined : implement}
    />
  )
}

type OwnProps = Omit<ComposerProps, 'value' | 'textNow' | 'onChange' | 'onSend' | 'onStop'>

function ThreadComposer({ thread, ...composer }: OwnProps & { thread: ChatMeta }) {
  const { id, engine, readOnly, model, effort, permissionMode = 'default' } = thread
  const draft = useChatSessions(({ drafts }) => drafts[id] ?? '')
  const error = useChatSessions(({ lastError, views }) => lastError[id] ?? (views[id] && untoldError(views[id])))
  const notes = useChatSessions((store) => store.notes[id])
  const asks = useChatSessions(({ views }) => !!views[id]?.pending.length)
  const attachments = useAttachments(id)
  const { setDraft, send, stop } = useChatSessions.getState()
  const isTask = isTaskChat(thread)
  const options = { model, effort, permissionMode }
  return (
    <Composer
      {...composer}
      value={draft}
      textNow={() => useChatSessions.getState().drafts[id] ?? ''}
      onChange={(text) => setDraft(id, text)}
      onSend={(text, paths) => void send(id, text, { attachments: paths, ...(!isTask && options) })}
      onStop={() => void stop(id)}
      attachments={isTask ? undefined : attachments}
      readOnly={readOnly}
      ofTask={isTask}
      engine={engine}
      options={options}
      modeBeforePlan={thread.modeBeforePlan}
      onOptions={(change) => void useThreads.getState().setOptions(id, change)}
      asks={asks}
      error={error}
      notes={composer.notes ?? notes}
      autoFocus
    />
  )
}

/** Nothing for other chats. */
function useTaskChat(thread: ChatMeta): Load<TaskChat | undefined> | undefined {
  const { id } = thread
  const isTask = isTaskChat(thread)
  const ask = useCallback(async () => (isTask ? yelto.taskChat(id) : undefined), [isTask, id])
  const watch = useCallback(
    (changed: () => void) => yelto.onTasksChanged((tasks) => tasks.some(({ chatId }) => chatId === id) && changed()),
    [id],
  )
  const load = useLoad(ask, { watch })
  return isTask ? load : undefined
}

export function ThreadScreen({ thread }: { thread: ChatMeta }) {
  const { id, unread, readOnly } = thread
  const workspace = useStore(({ workspaces }) => workspaceOf(thread, workspaces))
  const status = useChatStatus(id) ?? thread.status
  const model = useChatSessions(({ views }) => views[id]?.model) ?? thread.model
  const tokens = useChatSessions(({ views }) => chatTokens(thread, views[id]))
  const [movingTo, setMovingTo] = useState<ChatEngineId>()
  const input = useRef<HTMLTextAreaElement>(null)
  const talk = useHomeField(input)
  const root = thread.cwd || workspace?.root || ''
  const task = useTaskChat(thread)
  const isTask = task !== undefined
  const closed = task?.value?.closed
  const result = task?.value ? task.value.changes : task?.loading ? 'loading' : undefined
  // For a task's result the user comes here. That of an analysis is its answer.
  const [changesOpen, setChangesOpen] = useState(() =>
    isTask ? !readOnly : ofWindow.read('yelto.chatChanges') === '1',
  )
  const busy = isBusy(status)

  useLayoutEffect(() => {
    void useChatSessions.getState().open(id)
  }, [id])

  useEffect(() => {
    if (unread) useThreads.getState().markRead(id)
  }, [id, unread])

  async function changeEngine(engine: ChatEngineId) {
    if (busy || movingTo || engine === thread.engine) return
    setMovingTo(engine)
    await useThreads.getState().setOptions(id, { engine })
    setMovingTo(undefined)
  }

  function toggleChanges() {
    if (!isTask) ofWindow.write('yelto.chatChanges', changesOpen ? '0' : '1')
    setChangesOpen(!changesOpen)
  }

  return (
    <main className="chat-screen" {...YIELDS_KEYBOARD}>
      <ThreadBar
        thread={thread}
        workspace={workspace}
        root={root}
        status={status}
        model={model}
        tokens={tokens}
        engineLocked={busy || !!movingTo || !!readOnly || isTask}
        onEngine={changeEngine}
        changesOpen={changesOpen}
        onToggleChanges={toggleChanges}
      />
      <div className="thread-body">
        <div ref={talk} className="thread-talk">
          <ThreadTranscript thread={thread} root={root} input={input} />
          <ThreadComposer
            thread={thread}
            root={root}
            busy={busy}
            disabled={!!movingTo || closed !== undefined}
            notes={movingTo && [`Переношу беседу в ${HARNESS_CAPS[movingTo].label}…`]}
            tokens={tokens}
            onEngineChange={readOnly || isTask ? undefined : changeEngine}
            placeholder={
              isTask
                ? (closed ?? 'Напишите агенту: это станет следующим ходом задачи')
                : workspace && `Спросите о коде в «${cut(workspace.name, PLACEHOLDER_NAME)}» — приложите файл или папку`
            }
            textareaRef={input}
          />
        </div>
        {changesOpen && root && (
          <ErrorBoundary label="Панель изменений дала сбой" onClose={toggleChanges}>
            <ChangesPanel root={root} chatId={id} result={result} onClose={toggleChanges} />
          </ErrorBoundary>
        )}
      </div>
    </main>
  )
}
