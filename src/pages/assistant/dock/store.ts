// The dock's side of the own agent: a command becomes a request, and the events of its run become messages.

import { create } from 'zustand'
import { endTyping, isWriting } from '#pages/kit/keyboard'
import { isPopoutWindow, knows, ofApplication, ofPage, record } from '#pages/kit/system'
import { workspaceInUse } from '#pages/model/actions'
import { dropSent } from '#pages/model/chats'
import { useChromeStore } from '#pages/model/modes'
import { touchPane } from '#pages/model/pane-runtime'
import { useSettingsStore } from '#pages/model/settings'
import { bargeIn } from '#pages/voice'
import {
  type AgentAnswer,
  type AgentCommandUnderWay,
  type AgentOutcome,
  type AgentPlan,
  type AgentRefusal,
  type AgentRunEvent,
  CONFIRM_TTL_MS,
  SAY_PLAN_ID,
} from '#shared/assistant'
import { messageOf } from '#shared/base'
import { ORIGIN_DOCK, useYeltFlow } from '../flow/packets.ts'
import {
  type CommandSource,
  followChats,
  freshChat,
  isCommand,
  lastUsed,
  loadChats,
  loadHistory,
  type MessageContent,
  noteDeleted,
  remember,
  saveChats,
  withMessage,
  type YeltChat,
  type YeltChatMessage,
} from './chats.ts'
import { followNavigate } from './navigate.ts'
import { INTERRUPTED, planAcknowledgement, resultText, STOPPED, talkOf, yeltErrorText } from './texts.ts'
import { modeHere, setDockVisible } from './visibility.ts'
import { voiceReply } from './voice-reply.ts'

/** Where the user types his commands. */
export const DOCK_INPUT = 'yelt'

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
  /** New ones first. */
  chats: YeltChat[]
  activeChatId: string
  run?: YeltRun
  /** A command was sent, and its answer has not come yet. */
  thinking: boolean
  /** The last commands, the newest first. */
  history: string[]

  /** `workspaceId`: the one that the command is about; by default the one in use. */
  submit(text: string, source?: CommandSource, workspaceId?: string): Promise<void>
  /** Goes on with the window's last command when another page has given it. */
  resume(): Promise<void>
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

/** A command that was given, and waits for its answer. */
interface Asked {
  ticket: number
  voice: boolean
  chatId: string
  startedAt: number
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

const followsSteps = () => ofApplication.read('yelto.yeltFollow') !== '0'

/** What is told once a command has ended. */
const endsCommand = (message: YeltChatMessage): boolean =>
  message.kind === 'error' || message.kind === 'note' || (message.kind === 'agent' && message.final === true)

/** What a page has missed, as it would have been told. */
function endOf({ planId, actions, summary }: AgentPlan, { ok, report, error }: AgentOutcome): AgentRunEvent {
  const isAnswer = actions.every(({ kind }) => kind === 'report')
  const text = error ?? (isAnswer ? report.join('\n') : summary)
  return { planId, phase: ok ? 'done' : 'error', step: 0, total: 0, text }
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
  const isFree = () => !yeltBusy(get()) && !get().run?.awaitingConfirm
  const speak = (text: string, kind: 'ack' | 'reply') => voiceReply(text, kind, get().notifyError)
  const isSeen = (run: YeltRun) => get().open && get().activeChatId === run.chatId && get().view === 'chat'

  function finish(run: YeltRun, text: string, outcome: Pick<YeltRun, 'done' | 'error'>) {
    patchRun({ ...outcome, busy: false, finishedAt: Date.now(), lastText: text, acked: isSeen(run) })
    if (run.voice) speak(text, 'reply')
  }

  function onStep(event: AgentRunEvent, run: YeltRun, flies: boolean) {
    const { text, tool, paneId, workspaceId, prompt, say } = event
    if (say) {
      if (!text) return
      push({ kind: 'agent', text })
      if (run.voice) speak(text, 'reply')
      return patchRun({ lastText: text })
    }
    // The line comes once more, as one that is said.
    if (tool === 'say') return
    const place = { ...(paneId && { paneId }), ...(workspaceId && { workspaceId }) }
    push({ kind: 'step', text, ...(tool && { tool }), ...place, ...(prompt && { prompt }) })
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
      const told = { ...chat, messages, updatedAt: Date.now() }
      keep({ chats: get().chats.map((each) => (each === chat ? told : each)) })
    } else push({ kind: 'agent', text: result, final: true })
    finish(run, result, { done: true })
  }

  function apply(event: AgentRunEvent, run: YeltRun) {
    const flies = tellFlow(event, run)
    const { phase, text } = event
    if (phase === 'start') patchRun({ busy: true, ...(text && { lastText: text }) })
    else if (phase === 'step') onStep(event, run, flies)
    else if (phase === 'done') onDone(text, run)
    else {
      const error = text || 'Не получилось выполнить команду'
      push({ kind: 'error', text: error })
      finish(run, error, { done: false, error })
    }
  }

  function refuse({ code, error }: AgentRefusal, chatId: string): string {
    const text = yeltErrorText(code, error, useSettingsStore.getState().settings.yeltEnabled)
    push({ kind: 'error', text, code }, chatId)
    return text
  }

  /** The main process has dropped the plan by now. */
  function expire(planId: string) {
    const { run } = get()
    if (run?.planId !== planId || !run.awaitingConfirm) return
    push({ kind: 'note', text: 'план устарел — если он ещё нужен, повторите команду' })
    const ended = { awaitingConfirm: false, finishedAt: Date.now(), acked: isSeen(run) }
    patchRun({ ...ended, error: 'план устарел', lastText: 'План устарел' })
  }

  /** The main process knows of no command. One without an end has ended with the application, before this window was there. */
  function tellBrokenOff() {
    if (isPopoutWindow() || ofPage.read('yelto.yeltResumed')) return
    ofPage.write('yelto.yeltResumed', '1')
    const [chat] = lastUsed(get().chats, 1)
    const given = chat?.messages.findLastIndex(isCommand) ?? -1
    if (given < 0 || chat?.messages.slice(given).some(endsCommand)) return
    const text = 'приложение перезапущено — команда прервалась. Если она ещё нужна, повторите её'
    push({ kind: 'note', text }, chat?.id)
  }

  /** What the agent must know of a command's chat, and of the work that the command has ended. */
  function talkBefore(chatId: string, ended: YeltRun | undefined): string {
    const { chats } = get()
    const talkIn = (id: string) => talkOf(chats.find((chat) => chat.id === id)?.messages ?? [])
    if (!ended?.busy || ended.plan.mode !== 'agent') return talkIn(chatId)
    const elsewhere = ended.chatId === chatId ? [] : [talkIn(chatId)]
    return [...elsewhere, talkIn(ended.chatId), INTERRUPTED].filter(Boolean).join('\n')
  }

  /** Who only asks how things stand, or wants to see something, does not end the work under way. */
  async function answerBeside(text: string, source: CommandSource, workspaceId = ''): Promise<boolean> {
    const { activeChatId: chatId } = get()
    const answer = await yelto.yeltBeside(text, workspaceId).catch(() => null)
    if (answer === null) return false
    bargeIn()
    setDockVisible(true)
    set({ view: 'chat', history: remember(text) })
    push({ kind: 'user', text, source, beside: true }, chatId)
    push({ kind: 'agent', text: answer }, chatId)
    if (source === 'voice') speak(answer, 'ack')
    return true
  }

  /** `state`: how far it is already, when this page has missed its beginning. */
  function follow(answer: AgentAnswer, asked: Asked, state?: AgentCommandUnderWay['state']) {
    const { voice, chatId, startedAt } = asked
    if (asked.ticket !== ticket) return
    if ('error' in answer) {
      set({ thinking: false })
      const refusal = refuse(answer, chatId)
      if (voice) speak(refusal, 'ack')
      return
    }
    const { plan } = answer
    const { planId, mode } = plan
    const waits = state ? state === 'waits' : plan.needsConfirm
    const working = mode === 'agent' ? 'Взялся за задачу…' : 'Выполняю…'
    const run: YeltRun = {
      planId,
      voice,
      chatId,
      plan,
      startedAt,
      steps: 0,
      busy: !waits,
      awaitingConfirm: waits,
      done: false,
      lastText: waits ? 'Нужно подтверждение' : working,
      acked: false,
    }
    set({ thinking: false, run })
    if (waits) setTimeout(expire, CONFIRM_TTL_MS, planId)
    const chat = get().chats.find(({ id }) => id === chatId)
    const isShown = chat?.messages.some((message) => message.kind === 'plan' && message.plan.planId === planId)
    if (mode !== 'agent' && !isShown) push({ kind: 'plan', plan })
    const overtaken = early.filter((event) => event.planId === planId)
    early = []
    const acknowledgement = planAcknowledgement(plan)
    if (voice && !state && acknowledgement && !overtaken.some(({ phase }) => phase === 'done' || phase === 'error')) {
      push({ kind: 'agent', text: acknowledgement })
      speak(acknowledgement, 'ack')
    }
    for (const event of overtaken) get().onEvent(event)
    if (typeof state === 'object') get().onEvent(endOf(plan, state))
  }

  return {
    open: false,
    view: 'chat',
    follow: followsSteps(),
    thinking: false,
    history: loadHistory(),
    ...loadChats(),

    async submit(given, source = 'text', workspaceId = workspaceInUse()?.id) {
      const text = given.trim()
      if (!text) return
      const voice = source === 'voice'
      // By the time a spoken command is recognised, he may write somewhere.
      if (!voice || !isWriting()) endTyping()
      // A spoken or repeated command leaves alone what the user is writing.
      dropSent(DOCK_INPUT, text)
      if (!isFree() && knows('yeltBeside') && (await answerBeside(text, source, workspaceId))) return
      const own = ++ticket
      const { run: before, thinking, activeChatId: chatId } = get()
      early = []
      bargeIn()
      if (before?.busy) push({ kind: 'note', text: 'остановил предыдущую задачу — новая важнее' })
      if (before?.awaitingConfirm) push({ kind: 'note', text: 'план не выполнен' })
      // The old command would go on, or only begin, with nothing to stop it by.
      if (before?.busy || before?.awaitingConfirm || thinking) void yelto.yeltCancel(before?.planId)
      setDockVisible(true)
      useYeltFlow.getState().setOrigin(ORIGIN_DOCK)
      set({ thinking: true, run: undefined, view: 'chat', history: remember(text) })
      const talk = talkBefore(chatId, before)
      push({ kind: 'user', text, source }, chatId)
      record('yelt_submitted', { len: text.length, source })

      const asked = { ticket: own, voice, chatId, startedAt: Date.now() }
      const command = { text, source, contextWorkspaceId: workspaceId, chatId, before: talk }
      follow(await answered(yelto.yeltSubmit(command)), asked)
    },

    async resume() {
      const ask = (wait: boolean) => yelto.yeltUnderWay(wait).catch(() => null)
      if (!isFree() || !knows('yeltUnderWay')) return
      let found = await ask(false)
      if (!isFree()) return
      const last = get().run
      if (!found) return last ? undefined : tellBrokenOff()
      const { source, givenAt, answer } = found
      // The main process may still be ending what this page has stopped.
      if (last && answer && 'plan' in answer && answer.plan.planId === last.planId) return
      const known = get().chats.find(({ id }) => id === found?.chatId)
      const chat = known ?? activeChat(get())
      const isOver = found.answer && ('error' in found.answer || typeof found.state === 'object')
      const isTold = chat.messages.some((message) => message.at >= givenAt && endsCommand(message))
      if (isOver && (isTold || !known)) return
      const own = ++ticket
      early = []
      if (!found.answer) {
        set({ thinking: true, run: undefined })
        found = await ask(true)
      }
      if (found?.answer) {
        const asked = { ticket: own, voice: source === 'voice', chatId: chat.id, startedAt: givenAt }
        follow(found.answer, asked, found.state)
      } else if (own === ticket) set({ thinking: false })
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
        return push({ kind: 'note', text: STOPPED }, activeChatId)
      }
      if (!run) return
      const ended = { acked: true, done: false, finishedAt: Date.now() }
      if (run.awaitingConfirm) {
        push({ kind: 'note', text: 'план отменён' })
        patchRun({ ...ended, awaitingConfirm: false, error: 'отменено', lastText: 'Отменено' })
      } else if (run.busy) {
        push({ kind: 'note', text: STOPPED })
        patchRun({ ...ended, busy: false, error: 'остановлено', lastText: 'Остановлено' })
        record('yelt_cancelled')
      }
    },

    onEvent(event) {
      const { run, thinking } = get()
      const { planId, phase, tool, paneId, say } = event
      if (run && planId === run.planId) {
        // What was on its way when the user stopped the command would begin it anew here, and nothing would ever end it.
        if (run.busy) apply(event, run)
      } else if (run && planId === SAY_PLAN_ID) apply(event, run)
      else if (!run && thinking) early = [...early, event].slice(-EARLY_MAX)
      // Another window has given the command, but this one may show the pane.
      else if (phase === 'step' && paneId && !say && tool !== 'say') touchPane(paneId)
    },

    newChat() {
      const { run, chats } = get()
      if (activeChat(get()).messages.length === 0) return set({ view: 'chat' })
      const fresh = freshChat()
      const isRuns = ({ id }: YeltChat) => id === run?.chatId
      const kept = [fresh, ...chats.filter((chat) => chat.messages.length > 0 || isRuns(chat))]
      const used = new Set(lastUsed(kept))
      set({ view: 'chat' })
      keep({ chats: kept.filter((chat) => used.has(chat) || isRuns(chat)), activeChatId: fresh.id })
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
      noteDeleted(id)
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
      ofApplication.write('yelto.yeltFollow', follow ? '1' : '0')
      set({ follow })
      if (follow) endTyping()
      record('yelt_follow_toggled', { on: follow })
    },
  }
})

followChats(useYeltChat.getState, (joined) => {
  const { chats, activeChatId, run } = useYeltChat.getState()
  // Another window has deleted it; its command still has something to say.
  const atWork = chats.filter(({ id }) => run?.busy && run.chatId === id && !joined.some((chat) => chat.id === id))
  const all = [...joined, ...atWork]
  const left = all.length > 0 ? all : [freshChat()]
  const shown = left.some(({ id }) => id === activeChatId) ? activeChatId : left[0]!.id
  useYeltChat.setState({ chats: left, activeChatId: shown })
})
ofApplication.follow(['yelto.yeltHistory'], () => useYeltChat.setState({ history: loadHistory() }))
ofApplication.follow(['yelto.yeltFollow'], () => useYeltChat.setState({ follow: followsSteps() }))

/** For the user's own press: he writes there next. */
export function openYeltChat(): void {
  const chrome = useChromeStore.getState()
  // The drawer would lie over the dock. Other modes have none, and that of the code stays for later.
  if (modeHere(chrome) === 'code') chrome.setDrawer(null)
  useYeltChat.getState().setOpen(true)
  // A dock that opens takes the keyboard itself.
  document.querySelector<HTMLElement>('.yelt-dock textarea')?.focus()
}
