// The dock's side of the own agent: a command becomes a request, and the events of its run become messages.

import { create } from 'zustand'
import { endTyping } from '#pages/kit/keyboard'
import { record } from '#pages/kit/system'
import { readKept, writeKept } from '#pages/model/modes'
import { touchPane } from '#pages/model/pane-runtime'
import { useStore } from '#pages/model/workspaces'
import { bargeIn } from '#pages/voice'
import { type AgentAnswer, type AgentPlan, type AgentRefusal, type AgentRunEvent, SAY_PLAN_ID } from '#shared/assistant'
import { messageOf } from '#shared/base'
import { ORIGIN_DOCK, useYeltFlow } from '../flow/packets.ts'
import {
  CHATS_MAX,
  type CommandSource,
  freshChat,
  loadChats,
  loadHistory,
  type MessageContent,
  remember,
  saveChats,
  withMessage,
  type YeltChat,
} from './chats.ts'
import { followNavigate } from './navigate.ts'
import { planAcknowledgement, resultText, yeltErrorText } from './texts.ts'
import { setDockVisible } from './visibility.ts'
import { voiceReply } from './voice-reply.ts'

/** Events that overtake the answer to their command. */
const EARLY_MAX = 50

/** The one command that the dock follows. */
export interface YeltRun {
  planId: string
  /** The command was spoken, and so are the answers. */
  voice: boolean
  /** The chat that gets its messages. */
  chatId: string
  plan: AgentPlan
  startedAt: number
  finishedAt?: number
  steps: number
  busy: boolean
  awaitingConfirm: boolean
  done: boolean
  /** Why the command failed, or that it was stopped. */
  error?: string
  lastText: string
  /** The user has seen how it ended. */
  acked: boolean
}

interface YeltChatState {
  /** The dock is on screen. */
  open: boolean
  view: 'chat' | 'list'
  /** The screen follows the steps of a run. */
  follow: boolean
  draft: string
  /** New ones first. */
  chats: YeltChat[]
  activeChatId: string
  run?: YeltRun
  /** A command was sent, and its answer has not come yet. */
  thinking: boolean
  /** The last commands, the newest first. */
  history: string[]

  submit(text: string, source?: CommandSource): Promise<void>
  confirm(): Promise<void>
  cancel(): void
  onEvent(event: AgentRunEvent): void
  newChat(): void
  openChat(id: string): void
  deleteChat(id: string): void
  ack(): void
  /** Tells in the shown chat what went wrong beside the command. */
  notifyError(text: string): void
  setOpen(open: boolean): void
  setFollow(follow: boolean): void
}

/** Sees the events first; true when one became a packet that flies to its pane, which it will mark itself. */
type FlowTap = (event: AgentRunEvent, run: YeltRun) => boolean

let flow: FlowTap = () => false

export function tapRunEvents(tap: FlowTap): () => void {
  flow = tap
  return () => {
    flow = () => false
  }
}

function tellFlow(event: AgentRunEvent, run: YeltRun): boolean {
  try {
    return flow(event, run)
  } catch (error) {
    console.warn('[YeltoAgent] полёт задачи:', error)
    return false
  }
}

const answered = (ask: Promise<AgentAnswer>): Promise<AgentAnswer> =>
  ask.catch((error): AgentRefusal => ({ error: messageOf(error), code: 'internal' }))

export const yeltBusy = ({ thinking, run }: Pick<YeltChatState, 'thinking' | 'run'>): boolean => thinking || !!run?.busy

export const activeChat = ({ chats, activeChatId }: Pick<YeltChatState, 'chats' | 'activeChatId'>): YeltChat =>
  chats.find(({ id }) => id === activeChatId) ?? chats[0]!

export const useYeltChat = create<YeltChatState>()((set, get) => {
  let ticket = 0
  let early: AgentRunEvent[] = []

  /** Every change of the chats passes here. */
  function keep(next: { chats?: YeltChat[]; activeChatId?: string }) {
    set(next)
    const { chats, activeChatId } = get()
    saveChats({ chats, activeChatId })
  }
  function push(message: MessageContent, chatId = get().run?.chatId ?? get().activeChatId) {
    keep({ chats: get().chats.map((chat) => (chat.id === chatId ? withMessage(chat, message) : chat)) })
  }
  function patchRun(patch: Partial<YeltRun>) {
    const { run } = get()
    if (run) set({ run: { ...run, ...patch } })
  }
  const speak = (text: string, kind: 'ack' | 'reply') => voiceReply(text, kind, get().notifyError)
  const isSeen = (run: YeltRun) => get().open && get().activeChatId === run.chatId && get().view === 'chat'

  function finish(run: YeltRun, text: string, outcome: Pick<YeltRun, 'done' | 'error'>) {
    patchRun({ ...outcome, busy: false, finishedAt: Date.now(), lastText: text, acked: isSeen(run) })
    if (run.voice) speak(text, 'reply')
  }

  function onStep(event: AgentRunEvent, run: YeltRun, flies: boolean) {
    const { text, tool, paneId, workspaceId, say } = event
    if (say) {
      if (!text) return
      push({ kind: 'agent', text })
      if (run.voice) speak(text, 'reply')
      return patchRun({ lastText: text })
    }
    // The line comes once more, as one that is said.
    if (tool === 'say') return
    push({ kind: 'step', text, ...(tool && { tool }), ...(paneId && { paneId }), ...(workspaceId && { workspaceId }) })
    patchRun({ steps: run.steps + 1, lastText: text, busy: true })
    if (paneId && !flies) touchPane(paneId)
    if ((paneId || workspaceId) && get().follow) followNavigate({ paneId, workspaceId })
  }

  function onDone(text: string, run: YeltRun) {
    const result = resultText(text, run.plan)
    const chat = get().chats.find(({ id }) => id === run.chatId)
    const last = chat?.messages.at(-1)
    if (chat && last?.kind === 'agent' && last.text === result) {
      const messages = [...chat.messages.slice(0, -1), { ...last, final: true }]
      keep({ chats: get().chats.map((each) => (each === chat ? { ...chat, messages } : each)) })
    } else push({ kind: 'agent', text: result, final: true })
    finish(run, result, { done: true })
  }

  function apply(event: AgentRunEvent, run: YeltRun) {
    const flies = tellFlow(event, run)
    const { phase, text } = event
    if (phase === 'start') patchRun({ busy: true, ...(text && { lastText: text }) })
    else if (phase === 'step') onStep(event, run, flies)
    else if (!run.busy) return
    else if (phase === 'done') onDone(text, run)
    else {
      const error = text || 'Не получилось выполнить команду'
      push({ kind: 'error', text: error })
      finish(run, error, { done: false, error })
    }
  }

  function refuse({ code, error }: AgentRefusal, chatId: string): string {
    const text = yeltErrorText(code, error)
    push({ kind: 'error', text, code }, chatId)
    return text
  }

  return {
    open: false,
    view: 'chat',
    follow: readKept('yeltFollow') !== '0',
    draft: '',
    thinking: false,
    history: loadHistory(),
    ...loadChats(),

    async submit(given, source = 'text') {
      const text = given.trim()
      if (!text) return
      endTyping()
      const voice = source === 'voice'
      const own = ++ticket
      const { run: before, thinking, activeChatId: chatId, history } = get()
      early = []
      bargeIn()
      if (before?.busy) push({ kind: 'note', text: 'остановил предыдущую задачу — новая важнее' })
      // The old command would go on, or only begin, with nothing to stop it by.
      if (before?.busy || thinking) void yelto.yeltCancel(before?.planId)
      setDockVisible(true)
      useYeltFlow.getState().setOrigin(ORIGIN_DOCK)
      set({ thinking: true, run: undefined, draft: '', view: 'chat', history: remember(history, text) })
      push({ kind: 'user', text, source }, chatId)
      record('yelt_submitted', { len: text.length, source })

      const contextWorkspaceId = useStore.getState().activeWorkspaceId ?? undefined
      const answer = await answered(yelto.yeltSubmit({ text, source, contextWorkspaceId }))
      if (own !== ticket) return
      if ('error' in answer) {
        set({ thinking: false })
        const refusal = refuse(answer, chatId)
        if (voice) speak(refusal, 'ack')
        return
      }
      const { plan } = answer
      const { planId, needsConfirm, mode } = plan
      const working = mode === 'agent' ? 'Взялся за задачу…' : 'Выполняю…'
      const run: YeltRun = {
        planId,
        voice,
        chatId,
        plan,
        startedAt: Date.now(),
        steps: 0,
        busy: !needsConfirm,
        awaitingConfirm: needsConfirm,
        done: false,
        lastText: needsConfirm ? 'Нужно подтверждение' : working,
        acked: false,
      }
      set({ thinking: false, run })
      if (mode !== 'agent') push({ kind: 'plan', plan })
      const overtaken = early.filter((event) => event.planId === planId)
      early = []
      const acknowledgement = planAcknowledgement(plan)
      if (voice && acknowledgement && !overtaken.some(({ phase }) => phase === 'done' || phase === 'error')) {
        push({ kind: 'agent', text: acknowledgement })
        speak(acknowledgement, 'ack')
      }
      for (const event of overtaken) get().onEvent(event)
    },

    async confirm() {
      const { run } = get()
      if (!run?.awaitingConfirm || run.busy) return
      endTyping()
      patchRun({ busy: true, awaitingConfirm: false, lastText: 'Выполняю…' })
      const answer = await answered(yelto.yeltConfirm(run.planId))
      const now = get().run
      if (now?.planId !== run.planId || !now.busy || !('error' in answer)) return
      const error = refuse(answer, run.chatId)
      patchRun({ busy: false, error, lastText: error, finishedAt: Date.now() })
    },

    cancel() {
      ticket++
      bargeIn()
      const { run, thinking, activeChatId } = get()
      void yelto.yeltCancel(run?.planId)
      if (thinking) {
        set({ thinking: false })
        return push({ kind: 'note', text: 'остановлено' }, activeChatId)
      }
      if (!run) return
      const ended = { acked: true, done: false, finishedAt: Date.now() }
      if (run.awaitingConfirm) {
        push({ kind: 'note', text: 'план отменён' })
        patchRun({ ...ended, awaitingConfirm: false, error: 'отменено', lastText: 'Отменено' })
      } else if (run.busy) {
        push({ kind: 'note', text: 'остановлено' })
        patchRun({ ...ended, busy: false, error: 'остановлено', lastText: 'Остановлено' })
        record('yelt_cancelled')
      }
    },

    onEvent(event) {
      const { run, thinking } = get()
      if (!run) {
        if (thinking) early = [...early, event].slice(-EARLY_MAX)
      } else if (event.planId === run.planId || event.planId === SAY_PLAN_ID) apply(event, run)
    },

    newChat() {
      const { run, chats } = get()
      if (activeChat(get()).messages.length === 0) return set({ view: 'chat' })
      const fresh = freshChat()
      const isRuns = ({ id }: YeltChat) => id === run?.chatId
      const kept = [fresh, ...chats.filter((chat) => chat.messages.length > 0 || isRuns(chat))]
      const first = kept.slice(0, CHATS_MAX)
      set({ view: 'chat' })
      keep({ chats: [...first, ...kept.slice(CHATS_MAX).filter(isRuns)], activeChatId: fresh.id })
      record('yelt_chat_new')
    },

    openChat(id) {
      const { run, chats } = get()
      if (!chats.some((chat) => chat.id === id)) return
      set({ view: 'chat' })
      keep({ activeChatId: id })
      if (run?.chatId === id && !run.busy) patchRun({ acked: true })
    },

    deleteChat(id) {
      const { run, chats, activeChatId } = get()
      if (run?.chatId === id && run.busy) return
      const rest = chats.filter((chat) => chat.id !== id)
      const left = rest.length > 0 ? rest : [freshChat()]
      if (run?.chatId === id) set({ run: undefined })
      keep({ chats: left, activeChatId: left.some((chat) => chat.id === activeChatId) ? activeChatId : left[0]!.id })
      record('yelt_chat_deleted')
    },

    ack: () => patchRun({ acked: true }),

    notifyError: (text) => push({ kind: 'error', text }, get().activeChatId),

    setOpen(open) {
      setDockVisible(open)
      if (open) get().ack()
    },

    setFollow(follow) {
      writeKept('yeltFollow', follow ? '1' : '0')
      set({ follow })
      record('yelt_follow_toggled', { on: follow })
    },
  }
})

export const openYeltChat = (): void => useYeltChat.getState().setOpen(true)
