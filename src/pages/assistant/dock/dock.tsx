import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { isWriting, WAITS_FOR_AGENT, YIELDS_KEYBOARD } from '#pages/kit/keyboard'
import { replaceText, tip, useHomeField, useSeen } from '#pages/kit/ui'
import { typedIn, useTypedText } from '#pages/model/chats'
import { useSettingsStore } from '#pages/model/settings'
import { Composer } from '#pages/team/chats'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { ORIGIN_DOCK } from '../flow/packets.ts'
import { ChatList } from './chat-list.tsx'
import type { CommandSource } from './chats.ts'
import { DockHeader } from './dock-header.tsx'
import { Messages } from './messages.tsx'
import { activeChat, DOCK_INPUT, useYeltChat, yeltBusy } from './store.ts'
import './dock.css'

const BOTTOM_PX = 48
const EXAMPLES = [
  'Новый воркспейс: claude и codex рядом, сравни их на одной задаче — телеграм-бот с напоминаниями',
  'В этом воркспейсе новый терминал и проведи аудит кода',
  'Что сейчас делают агенты?',
]

interface YeltDockProps {
  /** Fills the main area of agent mode, instead of a column at the side. */
  main?: boolean
}

export function YeltDock({ main = false }: YeltDockProps) {
  const state = useYeltChat()
  const { view, run } = state
  const chat = activeChat(state)
  const runHere = run?.chatId === chat.id ? run : undefined
  const input = useRef<HTMLTextAreaElement>(null)
  const list = useHomeField(input, main)
  /** The user reads the end, and so wants to see what comes. */
  const atEnd = useRef(true)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat is read from its end
  useLayoutEffect(() => {
    atEnd.current = true
  }, [chat.id])
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what makes the list longer
  useLayoutEffect(() => {
    if (atEnd.current) list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [chat.id, chat.messages.length, run?.lastText, view])

  return (
    <aside
      className="yelt-dock"
      data-main={main || undefined}
      aria-label="YeltoAgent — Agent"
      data-key-region
      {...YIELDS_KEYBOARD}
      {...WAITS_FOR_AGENT}
    >
      <DockHeader main={main} run={runHere} />
      {view === 'list' ? (
        <ChatList />
      ) : (
        <>
          <div
            ref={list}
            className="yelt-messages"
            onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
              atEnd.current = scrollHeight - scrollTop - clientHeight < BOTTOM_PX
            }}
          >
            {chat.messages.length === 0 && <Introduction />}
            <Messages messages={chat.messages} busy={runHere?.busy === true} />
          </div>
          <DockInput
            input={input}
            awaiting={runHere?.awaitingConfirm === true}
            onSend={() => {
              atEnd.current = true
            }}
          />
        </>
      )}
    </aside>
  )
}

const Introduction = () => (
  <section className="yelt-intro">
    <span aria-hidden>🧭</span>
    <h3>Привет, я YeltoAgent</h3>
    <p>
      Скажите, чего хотите, — я заведу воркспейс, подниму агентов, раздам им задачи и дождусь результата. Ход работы
      будет здесь; терминалы и файлы проекта — в Code.
    </p>
    {EXAMPLES.map((example) => (
      <button
        key={example}
        type="button"
        className="yelt-example"
        onClick={() => replaceText(document.querySelector('.yelt-dock textarea'), example)}
      >
        {example}
      </button>
    ))}
  </section>
)

interface DockInputProps {
  input: RefObject<HTMLTextAreaElement | null>
  /** A plan of this chat waits for the user. */
  awaiting: boolean
  onSend(): void
}

function DockInput({ input, awaiting, onSend }: DockInputProps) {
  const state = useYeltChat()
  const { history, submit, confirm, cancel, setOpen, notifyError } = state
  const [draft, write] = useTypedText(DOCK_INPUT)
  const engine = useSettingsStore(({ settings }) => settings.yeltEngine)
  const busy = yeltBusy(state)
  /** Which command of the history is shown; -1 when none is. */
  const [shown, setShown] = useState(-1)
  /** Enter confirms the plan: nothing is written that it would send. */
  const confirms = awaiting && !draft.trim()
  const isPlanSeen = useSeen(confirms)

  function send(text: string, source?: CommandSource): undefined {
    setShown(-1)
    onSend()
    void submit(text, source)
  }
  function browse(step: 1 | -1) {
    const next = Math.min(shown + step, history.length - 1)
    setShown(Math.max(next, -1))
    write(history[next] ?? '')
  }
  function onKey(event: KeyboardEvent<HTMLTextAreaElement>) {
    const { key, shiftKey, repeat, nativeEvent } = event
    if (nativeEvent.isComposing) return
    const browsing = history.length > 0 && (shown >= 0 || draft === '')
    if (key === 'Escape') setOpen(false)
    else if (key === 'Enter' && !shiftKey && confirms) {
      // The press that gave the command must not confirm it too, nor a second one by mistake.
      if (!repeat && isPlanSeen()) void confirm()
    } else if (key === 'ArrowUp' && browsing) browse(1)
    else if (key === 'ArrowDown' && browsing) browse(-1)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  // Whoever opens the dock or another chat wants to type. A spoken command opens it by itself.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chat is written into
  useEffect(() => void (isWriting() || input.current?.focus()), [state.activeChatId])

  const idle = busy ? 'Новая команда остановит текущую…' : 'Что сделать?'
  return (
    <footer className="yelt-input" data-yelt-origin={ORIGIN_DOCK}>
      <Composer
        compact
        textareaRef={input}
        allowWhileBusy
        busy={busy}
        value={draft}
        textNow={() => typedIn(DOCK_INPUT)}
        placeholder={awaiting ? 'Enter — выполнить план, или напишите замечания…' : idle}
        onChange={(text) => {
          setShown(-1)
          write(text)
        }}
        onSend={(text) => send(text)}
        voiceFrom="yelt"
        onVoiceSend={(text) => send(text, 'voice')}
        onVoiceError={notifyError}
        onStop={cancel}
        onInputKeyDown={onKey}
      />
      <small>
        <span {...tip('Движок YeltoAgent — меняется в настройках')}>{HARNESS_CAPS[engine].label}</span>
        <span>Enter — отправить · Shift+Enter — новая строка · ↑↓ — история</span>
      </small>
    </footer>
  )
}

export const YeltAgentView = () => <YeltDock main />
