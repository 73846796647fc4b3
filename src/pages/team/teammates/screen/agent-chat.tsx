import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Notice, replaceText, useHomeField } from '#pages/kit/ui'
import {
  useAttachments,
  useChatSessions,
  useChatStatus,
  useChatView,
  useThreads,
  withReturned,
} from '#pages/model/chats'
import { useAgents } from '#pages/model/teammates'
import { useShownWorkspace } from '#pages/model/workspaces'
import {
  ChatTranscript,
  Composer,
  chatTokens,
  type Decide,
  implementPlan,
  isBusy,
  NotRead,
  Suggestions,
  untoldError,
} from '#pages/team/chats'
import { accessToPermissionMode, type ChatEngineId, type ChatMeta, type EngineOptions } from '#shared/programs/chats'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { TeammateAgent } from '#shared/team/teammates'
import { AgentFace } from '../face/agent-face.tsx'
import { modeAfterPlan } from './mode-after-plan.ts'

// The transcript follows the view and the composer the draft, each by itself: neither a streamed piece nor a key
// draws the rest of the screen again.

const SUGGESTIONS = [
  'Посмотри свежие коммиты и скажи, что стоит проверить перед релизом',
  'Разбери открытые TODO в проекте и предложи порядок',
  'Прочитай свои заметки и напомни, о чём мы договаривались',
]

interface AgentChatProps {
  agent: TeammateAgent
  /** Without a chat the first message makes one. */
  chat: ChatMeta | undefined
}

const draftKey = ({ agent, chat }: AgentChatProps): string => chat?.id ?? `agent:${agent.id}`

/** Without it most of what one asks of a colleague fails. */
function ProjectOffer({ agent: { id, name, places } }: Pick<AgentChatProps, 'agent'>) {
  const project = useShownWorkspace()
  if (places.length > 0 || !project?.root) return null
  const add = () => void useAgents.getState().update(id, { places: [project.root] })
  return (
    <Notice action={{ label: `Добавить «${project.name}»`, run: add }}>{name} пока не видит ни одного проекта.</Notice>
  )
}

const Greeting = ({ agent, onPick }: { agent: TeammateAgent; onPick(text: string): void }) => (
  <div className="chat-welcome">
    <AgentFace face={agent.face} size={44} />
    <h2>Над чем поработаем?</h2>
    <p>
      Дайте {agent.name} задачу — беседа останется здесь. Агент помнит заметки между чатами и читает свои скиллы в
      начале каждой беседы.
    </p>
    <ProjectOffer agent={agent} />
    <Suggestions texts={SUGGESTIONS} onPick={onPick} />
  </div>
)

type InputRef = RefObject<HTMLTextAreaElement | null>

function AgentTranscript({ agent, chat, input }: AgentChatProps & { input: InputRef }) {
  const id = chat?.id
  const view = useChatView(id)
  const truncated = useChatSessions((store) => !!id && !!store.truncated[id])
  const loading = useChatSessions((store) => !!id && !!store.loading[id])
  const notRead = useChatSessions((store) => !!id && !!store.notRead[id])
  const decide = useCallback<Decide>(
    (requestId, decision) => {
      if (id) void useChatSessions.getState().decide(id, requestId, decision)
      input.current?.focus()
    },
    [id, input],
  )
  const mode = modeAfterPlan(agent, chat)
  const implement = useCallback((message: string) => id && implementPlan(id, message, mode), [id, mode])

  return (
    <ChatTranscript
      // A load puts rows before those that were there: it is drawn from its end again.
      key={loading ? 'loading' : 'loaded'}
      root={agent.home}
      view={view}
      truncated={truncated}
      empty={
        !loading &&
        (id && notRead ? (
          <NotRead chatId={id} />
        ) : (
          <Greeting agent={agent} onPick={(text) => replaceText(input.current, text)} />
        ))
      }
      decide={decide}
      implement={implement}
    />
  )
}

interface AgentComposerProps extends AgentChatProps {
  input: InputRef
  /** The id of the agent's newest chat. */
  newest: string | undefined
}

function AgentComposer({ agent, chat, input, newest }: AgentComposerProps) {
  const [chosen, setChosen] = useState<EngineOptions & Pick<ChatMeta, 'modeBeforePlan'>>({})
  const [error, setError] = useState<string>()
  const [movingTo, setMovingTo] = useState<ChatEngineId>()
  const starting = useRef(false)
  const id = chat?.id
  const key = draftKey({ agent, chat })
  const draft = useChatSessions(({ drafts }) => drafts[key] ?? '')
  const attachments = useAttachments(key)
  const isEmpty = !draft && attachments.paths.length === 0
  const status = useChatStatus(id) ?? chat?.status ?? 'idle'
  const tokens = useChatSessions(({ views }) => chatTokens(chat, id ? views[id] : undefined))
  const notes = useChatSessions((store) => (id ? store.notes[id] : undefined))
  const asks = useChatSessions(({ views }) => !!id && !!views[id]?.pending.length)
  const chatError = useChatSessions(({ lastError, views }) =>
    id ? (lastError[id] ?? (views[id] && untoldError(views[id]))) : undefined,
  )
  const { setDraft, moveDraft, send, stop } = useChatSessions.getState()
  const engine = chat?.engine ?? agent.engine
  const busy = isBusy(status)
  const { model, effort } = chat ?? { model: agent.model, effort: agent.effort, ...chosen }
  const permissionMode = chat?.permissionMode ?? chosen.permissionMode ?? accessToPermissionMode(agent.access)
  const options = { model, effort, permissionMode }

  // Not while a first message is written or on its way: a chat that a routine begins meanwhile must not get it.
  useEffect(() => {
    const { activeChat, openChat } = useAgents.getState()
    if (newest && !activeChat[agent.id] && isEmpty && !starting.current) openChat(agent.id, newest)
  }, [newest, isEmpty, agent.id])

  async function start(text: string): Promise<string | undefined> {
    if (starting.current) return undefined
    starting.current = true
    setDraft(key, '')
    // The new chat has what the card says. It would go by that once its plan is approved, or when the message comes back.
    const { modeBeforePlan, ...choices } = chosen
    const wanted = [...(modeBeforePlan ? [{ permissionMode: modeBeforePlan }] : []), choices]
    const made = await useAgents
      .getState()
      .newChat(agent.id, wanted)
      .catch(() => undefined)
    starting.current = false
    if (made) return made
    setDraft(key, withReturned(text, useChatSessions.getState().drafts[key]))
    setError('Не удалось начать чат. Попробуйте ещё раз.')
    return undefined
  }

  async function onSend(text: string, paths: string[]) {
    setError(undefined)
    const target = id ?? (await start(text))
    if (!target) return
    void send(target, text, { attachments: paths, ...options })
    if (!id) moveDraft(key, target)
  }

  function choose(change: EngineOptions) {
    if (id) return void useThreads.getState().setOptions(id, change)
    const modeBeforePlan = change.permissionMode === 'plan' ? chosen.permissionMode : undefined
    setChosen({ ...chosen, ...(change.permissionMode && { modeBeforePlan }), ...change })
  }

  async function changeEngine(next: ChatEngineId) {
    if (busy || movingTo || next === engine) return
    setMovingTo(next)
    setError(undefined)
    if (id) await useThreads.getState().setOptions(id, { engine: next })
    else {
      const stored = await useAgents.getState().update(agent.id, { engine: next, model: '', effort: '' })
      if (stored?.engine === next) setChosen({})
      else setError('Не удалось сменить движок. Обновите приложение и попробуйте снова.')
    }
    setMovingTo(undefined)
  }

  return (
    <Composer
      root={agent.home}
      value={draft}
      textNow={() => useChatSessions.getState().drafts[key] ?? ''}
      onChange={(text) => setDraft(key, text)}
      onSend={onSend}
      onStop={() => id && void stop(id)}
      attachments={attachments}
      busy={busy}
      asks={asks}
      disabled={!!movingTo}
      engine={engine}
      onEngineChange={changeEngine}
      options={options}
      modeBeforePlan={chat?.modeBeforePlan}
      onOptions={choose}
      tokens={tokens}
      error={error ?? chatError}
      notes={movingTo && id ? [`Переношу беседу в ${HARNESS_CAPS[movingTo].label}…`] : notes}
      placeholder={`Дайте задачу — ${agent.name} возьмётся сразу`}
      textareaRef={input}
      voiceFrom="agent"
      autoFocus
    />
  )
}

/** Another chat gets a composer of its own. That of no chat goes on in the one that the first message makes. */
function useComposerKey(id: string | undefined): number {
  const [shown, setShown] = useState({ id, key: 0 })
  if (shown.id !== id) setShown({ id, key: shown.id === undefined ? shown.key : shown.key + 1 })
  return shown.key
}

export function AgentChat({ agent, chat, newest }: Omit<AgentComposerProps, 'input'>) {
  const input = useRef<HTMLTextAreaElement>(null)
  const talk = useHomeField(input)
  const { id, unread } = chat ?? {}
  const composerKey = useComposerKey(id)

  useLayoutEffect(() => {
    if (id) void useChatSessions.getState().open(id)
  }, [id])

  useEffect(() => {
    if (id && unread) useAgents.getState().markRead(id)
  }, [id, unread])

  return (
    <div ref={talk} className="agent-talk">
      <AgentTranscript agent={agent} chat={chat} input={input} />
      <AgentComposer key={composerKey} agent={agent} chat={chat} input={input} newest={newest} />
    </div>
  )
}
