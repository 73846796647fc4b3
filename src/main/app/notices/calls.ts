import type { Notifications } from '#desktop'
import { appendTermDebug } from '#main/programs/terminals'
import type { FinishNotice, NoticeReason, NoticeSound, NoticeTarget } from '#shared/programs/notices'
import { type AppSettings, SOUND_OFF } from '#shared/programs/settings'
import { findPane, type Workspace } from '#shared/window/state'
import { ownSound, resolveSound } from './sound-choice.ts'

const BODY_LENGTH = 200
/** Who looks at the pane needs no more than a hint. */
const WATCHING_GAIN = 0.35

const WAITING = { wantedBy: 'notifyNeedsYou', ending: 'ждёт вас' } as const
const DONE = { wantedBy: 'notifyDone', ending: 'готово' } as const
const KINDS = {
  permission: WAITING,
  question: WAITING,
  waiting: WAITING,
  error: { wantedBy: 'notifyErrors', ending: 'ошибка' },
  done: DONE,
  idle: DONE,
  exit: { wantedBy: 'notifyDone', ending: 'процесс завершился' },
} as const

/** Why the user is called, and where he is led. */
interface Call {
  reason: NoticeReason
  text: string
  from: { paneId: string } | ChatPlace
  /** A dialog asks it, and tells a user who is in another program by itself. */
  inDialog?: boolean
}

interface ChatPlace {
  target: NoticeTarget
  title: string
  /** What the place is, in one word. */
  label: string
}

export interface CallsDeps {
  settings(): AppSettings
  /** As the windows last saved them. */
  workspaces(): readonly Workspace[]
  /** The user looks at the pane or chat. */
  isInView(id: string): boolean
  /** The user is in another program. */
  isElsewhere(): boolean
  play(sound: NoticeSound): void
  showCard(notice: FinishNotice): void
  notifications(): Notifications
  open(paneId: string, target?: NoticeTarget): void
}

/**
 * Decides how the user is called when an agent waits for him, has failed or has finished. All that calls him comes here,
 * once for each occasion.
 */
export function createCalls(deps: CallsDeps) {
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

  return function callUser({ reason, text, from, inDialog }: Call): void {
    const place = placeOf(from)
    // The pane may have been closed meanwhile.
    if (!place) return
    const { paneId, pane, workspace, title, label } = place
    const target = 'target' in from ? from.target : undefined
    const id = target?.id ?? paneId
    const inView = deps.isInView(id)
    if (inView && reason !== 'idle' && reason !== 'exit') return

    const settings = deps.settings()
    const own = ownSound(pane, workspace)
    const choice = resolveSound(own, settings)
    if (choice) deps.play({ choice, volume: settings.soundVolume * (inView ? WATCHING_GAIN : 1) })

    const { wantedBy, ending } = KINDS[reason]
    const isWanted = settings[wantedBy] && own !== SOUND_OFF && deps.isElsewhere()
    const card = isWanted && settings.notifyOnFinish
    if (card) {
      const ts = Date.now()
      const isSticky = KINDS[reason] === WAITING || reason === 'idle'
      deps.showCard({
        id: `${id}:${ts}`,
        paneId,
        title,
        workspace: label,
        text,
        reason,
        sticky: isSticky && settings.notifyStickyUntilReply,
        ts,
        target,
      })
    }
    if (isWanted && settings.notifySystem && !inDialog) {
      notifySystem(`${title} — ${ending}`, text, () => deps.open(paneId, target))
    }
    const why = [choice && 'played', card && 'card'].filter(Boolean).join('+') || 'muted'
    void appendTermDebug({ pane: id, ev: 'sound', reason, why, choice })
  }
}

export type CallUser = ReturnType<typeof createCalls>
