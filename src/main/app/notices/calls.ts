import type { Notifications } from '#desktop'
import type { Clock } from '#main/base/timing'
import { appendTermDebug } from '#main/programs/terminals'
import type { FinishNotice, NoticeReason, NoticeSound, NoticeTarget } from '#shared/programs/notices'
import type { AppSettings } from '#shared/programs/settings'
import { findPane, type Workspace } from '#shared/window/state'
import { ownSound, resolveSound } from './sound-choice.ts'

const BODY_LENGTH = 200
/** Who looks at the pane needs no more than a hint. */
const WATCHING_GAIN = 0.35
/** A glance at something else is no leaving, and an answer given on the way out is known by then. */
const LEFT_SETTLES_MS = 1000

const ENDINGS: Record<NoticeReason, string> = {
  permission: 'ждёт вас',
  question: 'ждёт вас',
  waiting: 'ждёт вас',
  error: 'ошибка',
  done: 'готово',
  idle: 'готово',
  exit: 'процесс завершился',
}
const FINISHED: readonly NoticeReason[] = ['done', 'idle', 'exit']

/** Why the user is called, and where he is led. */
export interface Call {
  reason: NoticeReason
  text: string
  from: { paneId: string } | ChatPlace
  /** A dialog asks it, and tells a user who is in another program by itself. */
  inDialog?: boolean
  /** It needs the user until `settle` is told: he is called again if he leaves without having seen to it. */
  lasts?: boolean
}

interface ChatPlace {
  target: NoticeTarget
  title: string
  /** What the place is, in one word. */
  label: string
  /** Stands for a task, which may have no chat. */
  taskId?: string
}

/** What still needs the user, and how he knows of it. */
interface Occasion {
  call: Call
  isHeard?: boolean
  isShown?: boolean
  /** Its card came while the screen was locked, and goes before he is back. */
  isMissed?: boolean
}

export interface CallsDeps {
  clock: Clock
  settings(): AppSettings
  /** As the windows last saved them. */
  workspaces(): readonly Workspace[]
  /** There is a user to call: the application has its windows and is not about to end. */
  isOpen(): boolean
  /** The user looks at the pane or chat. */
  isInView(id: string): boolean
  /** The user is in another program. */
  isElsewhere(): boolean
  isLocked(): boolean
  play(sound: NoticeSound): void
  showCard(notice: FinishNotice): void
  dropCard(id: string): void
  notifications(): Notifications
  open(paneId: string, target?: NoticeTarget): void
}

const idOf = (from: Call['from']) => ('paneId' in from ? from.paneId : from.target.id || (from.taskId ?? ''))

/**
 * Decides how the user is called when an agent waits for him, has failed or has finished. All that calls him comes here,
 * once for each occasion.
 */
export function createCalls(deps: CallsDeps) {
  /** Both by the id of the pane, chat or task. */
  const lasting = new Map<string, Occasion>()
  const cards = new Map<string, string>()
  let leaving: { cancel(): void } | undefined

  function placeOf(from: Call['from']) {
    const workspaces = deps.workspaces()
    if ('paneId' in from) {
      const place = findPane(workspaces, from.paneId)
      return place && { ...place, paneId: from.paneId, title: place.pane.title, label: place.workspace.name }
    }
    const workspace = workspaces.find(({ id }) => id === from.target.workspaceId)
    return { ...from, paneId: '', pane: undefined, workspace }
  }

  function notifySystem(title: string, text: string, open: () => void) {
    const notifications = deps.notifications()
    if (!notifications.supported()) return
    try {
      notifications.show({ title, body: text.slice(0, BODY_LENGTH), silent: true }, open)
    } catch (error) {
      console.error('[notices] системное уведомление не показалось:', error)
    }
  }

  /** Calls the user in the ways that have not reached him yet. */
  function tell(occasion: Occasion): void {
    const { reason, text, from, inDialog } = occasion.call
    const place = placeOf(from)
    // The pane may have been closed meanwhile.
    if (!place || !deps.isOpen()) return
    const { paneId, pane, workspace, title, label } = place
    const target = 'target' in from ? from.target : undefined
    const id = idOf(from)
    const inView = deps.isInView(id)
    if (occasion.isMissed && !deps.isLocked()) Object.assign(occasion, { isShown: false, isMissed: false })
    const isUnheard = !occasion.isHeard
    const isUnseen = !occasion.isShown && deps.isElsewhere()
    if ((inView && reason === 'done') || !(isUnheard || isUnseen)) return
    occasion.isHeard ||= !inView
    occasion.isShown ||= isUnseen

    const settings = deps.settings()
    const choice = isUnheard ? resolveSound(ownSound(pane, workspace), settings) : undefined
    if (choice) deps.play({ choice, volume: settings.soundVolume * (inView ? WATCHING_GAIN : 1) })
    const isWanted = isUnseen && (settings.notifyDone || !FINISHED.includes(reason))
    const card = isWanted && settings.notifyOnFinish
    if (card) {
      const ts = deps.clock.now()
      const notice = { id: `${id}:${ts}`, paneId, title, workspace: label, text, reason, ts, target }
      const sticky = reason !== 'done' && reason !== 'exit' && settings.notifyStickyUntilReply
      occasion.isMissed = deps.isLocked() && !sticky
      cards.set(id, notice.id)
      deps.showCard({ ...notice, sticky })
    }
    if (isWanted && settings.notifySystem && !inDialog) {
      notifySystem(`${title} — ${ENDINGS[reason]}`, text, () => deps.open(paneId, target))
    }
    const why = [choice && 'played', card && 'card'].filter(Boolean).join('+') || 'muted'
    void appendTermDebug({ pane: id, ev: 'sound', reason, why, choice })
  }

  return {
    call(call: Call): void {
      const id = idOf(call.from)
      const occasion = { call }
      const before = cards.get(id)
      cards.delete(id)
      lasting.delete(id)
      if (call.lasts) lasting.set(id, occasion)
      tell(occasion)
      // A new card takes the place of the old one by itself.
      if (before && !cards.has(id)) deps.dropCard(before)
    },

    /** The pane or chat asks again for what the user was called for. */
    remind(id: string): void {
      const occasion = lasting.get(id)
      if (occasion) tell(occasion)
    },

    /** What the pane or chat last called for needs nobody any more. */
    settle(id: string): void {
      lasting.delete(id)
      const card = cards.get(id)
      cards.delete(id)
      if (card) deps.dropCard(card)
    },

    /** The user may have turned away from what he looked at. */
    viewChanged(): void {
      leaving?.cancel()
      leaving = deps.clock.after(LEFT_SETTLES_MS, () => {
        for (const [id, occasion] of lasting) if (!deps.isInView(id)) tell(occasion)
      })
    },
  }
}

export type Calls = ReturnType<typeof createCalls>
