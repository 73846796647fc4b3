import { Fragment, type KeyboardEvent, memo, useLayoutEffect, useRef, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { Button, fieldFoot, IconButton, Notice, Progress, replaceText, useHomeField } from '#pages/kit/ui'
import { setTyped, typedIn, useTypedText, withoutSent } from '#pages/model/chats'
import { type GlobalChat, type GlobalTask, owesAnswer } from '#shared/assistant'
import { plural } from '#shared/base'
import { RESUME_TEXT } from '#shared/programs/harness'
import { Message, TaskCard } from './messages.tsx'
import { globalAction, isPending, placeOf, startChat, useGlobalAgentStore } from './store.ts'
import './global.css'

const BOTTOM_PX = 100
const SUGGESTIONS = ['Продолжим работу над одним из проектов', 'Создай новый проект', 'Поручи агентам несколько задач']

/** The one conversation that reaches every workspace. */
export function GlobalAgentView() {
  const { chats, activeId, busy, contextChars, loaded } = useGlobalAgentStore()
  const chat = chats.find(({ id }) => id === activeId)
  const thinking = chat !== undefined && busy.includes(chat.id)
  const owes = chat !== undefined && owesAnswer(chat, busy)
  const hasQueued = chat?.tasks.some(({ state }) => state === 'queued')
  const size = (chat && contextChars[chat.id]) || 0
  const [draft, write] = useTypedText(placeOf(chat?.id))
  const [sending, setSending] = useState(false)
  const input = useRef<HTMLTextAreaElement>(null)
  const list = useHomeField(input)
  const atEnd = useRef(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat is read from its end and written into
  useLayoutEffect(() => {
    atEnd.current = true
    input.current?.focus()
  }, [activeId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what makes the list longer
  useLayoutEffect(() => {
    // At once: on a smooth way down the list would not be at its end when the next message comes.
    if (atEnd.current) list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [activeId, chat?.messages.length, chat?.tasks.length, thinking])

  async function send() {
    const text = draft.trim()
    if (!text || sending) return
    input.current?.focus()
    setSending(true)
    await globalAction(async () => {
      const id = chat?.id ?? (await startChat())
      await yelto.yeltGlobalSubmit(id, text)
      setTyped(placeOf(id), withoutSent(text, typedIn(placeOf(id)).trimStart()))
      atEnd.current = true
    })
    setSending(false)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    void send()
  }

  return (
    <section className="chat-screen global-agent" aria-label="Общий YeltoAgent" {...YIELDS_KEYBOARD}>
      <header className="global-head">
        <Icon name="prompt" />
        <div>
          <h1>YeltoAgent</h1>
          <small>Все ваши воркспейсы · один разговор</small>
        </div>
        {chat && (
          <IconButton
            icon="memory"
            label="Сжать контекст, сохранив историю"
            disabled={owes || (size === 0 && 'Чат пуст')}
            onClick={() => globalAction(() => yelto.yeltGlobalCompact(chat.id))}
          />
        )}
        <IconButton icon="plus" label="Новый чат" onClick={useGlobalAgentStore.getState().createChat} />
      </header>
      <Banner />
      <div
        ref={list}
        className="global-messages"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          atEnd.current = scrollHeight - scrollTop - clientHeight < BOTTOM_PX
        }}
      >
        {!loaded && <Progress>Загружаю чаты…</Progress>}
        {loaded && !chat?.messages.length && <Welcome onChoose={(text) => replaceText(input.current, text)} />}
        {chat && <Conversation chat={chat} thinking={thinking} />}
      </div>
      <footer className="global-input">
        <textarea
          ref={input}
          rows={1}
          aria-label="Сообщение общему YeltoAgent"
          placeholder="Поручите задачу YeltoAgent…"
          value={draft}
          onChange={({ target }) => write(target.value)}
          onKeyDown={onKeyDown}
        />
        <div {...fieldFoot(input)}>
          <small>
            {size > 0
              ? `${size.toLocaleString('ru')} ${plural(size, 'символ', 'символа', 'символов')} контекста`
              : 'Подберёт проект или создаст новый'}
          </small>
          {chat && (owes || hasQueued) && (
            <IconButton
              icon="stop"
              label={
                owes
                  ? 'Остановить ответ; переданные задачи продолжат работу'
                  : 'Отменить задачи в очереди; переданные продолжат работу'
              }
              onClick={() => globalAction(() => yelto.yeltGlobalStop(chat.id))}
            />
          )}
          <IconButton
            icon="send"
            label="Отправить сообщение"
            disabled={sending || !loaded || (!draft.trim() && 'Сначала напишите сообщение')}
            onClick={send}
          />
        </div>
      </footer>
      <small className="global-hint">
        Задачи выполняют агенты воркспейсов. Enter — отправить · Shift+Enter — новая строка
      </small>
    </section>
  )
}

function Banner() {
  const { saveError, error, clearError } = useGlobalAgentStore()
  if (saveError) {
    const retry = () => void globalAction(() => yelto.yeltGlobalRetrySave())
    return (
      <Notice kind="fail" action={{ label: 'Повторить сохранение', run: retry }}>
        {saveError}
      </Notice>
    )
  }
  return (
    error && (
      <Notice kind="fail" onClose={clearError}>
        {error}
      </Notice>
    )
  )
}

const Welcome = ({ onChoose }: { onChoose(text: string): void }) => (
  <div className="global-welcome">
    <Icon name="prompt" size={32} stroke={1} />
    <h2>Что сделаем сегодня?</h2>
    <p>
      Опишите задачу. Я подберу воркспейс,
      <br />
      передам её его агенту и вернусь с результатом.
    </p>
    {SUGGESTIONS.map((text) => (
      <Button key={text} onClick={() => onChoose(text)}>
        {text} ↗
      </Button>
    ))}
  </div>
)

/** The message below which the task was given. */
function placeOfTask({ id, after }: GlobalTask, messages: GlobalChat['messages']): string | undefined {
  if (messages.some((message) => message.id === after)) return after
  const report = messages.findIndex((message) => message.kind === 'workspace-result' && message.requestId === id)
  return messages.at(report > 0 ? report - 1 : -1)?.id
}

const Tasks = ({ tasks }: { tasks: readonly GlobalTask[] }) =>
  tasks.length > 0 && (
    // biome-ignore lint/a11y/useSemanticElements: no fields, but tasks
    <div role="group" className="global-tasks" aria-label="Задачи воркспейсам">
      {tasks.map((task) => (
        <TaskCard key={task.id} task={task} />
      ))}
    </div>
  )

/** After years it is long, and must not be drawn anew with every letter that the user types. */
const Conversation = memo(function Conversation({
  chat: { id, messages, tasks },
  thinking,
}: {
  chat: GlobalChat
  thinking: boolean
}) {
  const before = messages.at(-2)
  // A report that could not be read is no reason to give its task again.
  const words = before?.kind === 'user' ? before.text : RESUME_TEXT
  const repeat = () => void globalAction(() => yelto.yeltGlobalSubmit(id, words))
  const pending = tasks.filter(isPending).length
  const places = new Map(tasks.map((task) => [task, placeOfTask(task, messages)]))
  const hasFailed = (taskId: string) => tasks.some(({ id, state }) => id === taskId && state === 'failed')
  return (
    <>
      {messages.map((message) => (
        <Fragment key={message.id}>
          <Message
            message={message}
            failed={message.kind === 'workspace-result' && hasFailed(message.requestId)}
            repeat={message === messages.at(-1) ? repeat : undefined}
          />
          <Tasks tasks={tasks.filter((task) => places.get(task) === message.id)} />
        </Fragment>
      ))}
      {thinking && <Progress>YeltoAgent думает…</Progress>}
      {!thinking && pending > 0 && (
        <Progress>Жду результат от {pending === 1 ? 'агента воркспейса' : 'агентов воркспейсов'}…</Progress>
      )}
    </>
  )
})
