import type { CommunityPass } from '#main/online/account'
import { messageOf, objectOnly, settledWithin, textOnly, textOrEmpty } from '#shared/base'
import type { CommunityError, RtAnswer, RtFrame, RtStatus } from '#shared/online/community'
import { PASTE_END, PASTE_START } from '#shared/programs/terminals'
import { type Cleaner, cleanSuggestion, createCleaner, type LocalWords } from './cleaning.ts'
import { RtClient } from './client.ts'
import { createGameTools } from './game-tools.ts'
import { createLiveScreens } from './live-screens.ts'
import { createMessageWatch, type MessageNews } from './messages.ts'
import { readPicture } from './picture.ts'
import { createSearches } from './searches.ts'
import { upload } from './upload.ts'

/** The requests that pages may send. Sign-in and live screens are ours alone. */
const ALLOWED: ReadonlySet<unknown> = new Set(
  [
    'sync history send edit delete react read typing search ping',
    'chat.create chat.update chat.join chat.leave chat.invite chat.role chat.directory dm.open',
    'profile.set profile.get presence.set online block report',
    'match.create match.quick match.join match.move match.resign match.watch match.list match.offer match.answer',
    'match.abort match.flag match.history rating.get arena',
    'room.put room.remove room.items room.suggest room.answer',
  ].flatMap((types) => types.split(' ')),
)

/** Requests that are answered with a chat of the user. */
const NEW_CHATS: readonly unknown[] = ['chat.create', 'chat.join', 'dm.open']

/** A notice of a message doesn't wait longer for its writer's name. */
const NAME_MS = 2_000

export interface MessageNotice {
  title: string
  body: string
  chat: string
}

export interface CommunityServiceDeps {
  pass(): Promise<CommunityPass | undefined>
  localWords: LocalWords
  rows(paneId: string): readonly string[] | undefined
  /** False when the pane has no program, or none that takes a paste as one. */
  takesPastes(paneId: string): boolean
  /** False when the pane has no program. */
  type(paneId: string, text: string): boolean
  enabled(): boolean
  notify(notice: MessageNotice): void
  onStatus(status: RtStatus): void
  onFrame(frame: RtFrame): void
  onLiveStopped(item: string): void
}

export function createCommunityService(deps: CommunityServiceDeps) {
  const client = new RtClient(deps.pass)
  const cleaner: Cleaner = createCleaner(deps.localWords)
  const live = createLiveScreens({ client, cleaner, rows: deps.rows, onStopped: deps.onLiveStopped })
  const searches = createSearches({ request: (frame) => client.request(frame) })
  let messages = createMessageWatch()
  /** The user has had an online match in this run. */
  let played = false

  client.on('status', deps.onStatus)
  client.on('frame', (frame) => {
    deps.onFrame(frame)
    if (frame.t === 'match') played = true
    // The chat or room that is gone may not see the screen any more, whatever the service makes of it.
    if (frame.t === 'chat.gone') live.stopAll(textOrEmpty(frame.chat))
    if (frame.t === 'room.item.gone') live.stop(textOrEmpty(frame.item))
    searches.read(frame)
    const notice = messages.read(frame)
    if (notice) void tell(notice)
  })

  /** The service names a writer by itself only when his profile changes. */
  async function tell({ author, titleFor, ...notice }: MessageNews) {
    const watch = messages
    const { name, learn } = watch
    if (!name(author)) {
      const asked = client.request({ t: 'profile.get', users: [author] }).then(learn, () => {})
      await settledWithin(asked, NAME_MS)
    }
    // The user may have signed out meanwhile.
    if (watch === messages) deps.notify({ ...notice, title: titleFor(name(author) ?? 'Йелткодер') })
  }

  return {
    client,
    live,
    searches,
    clean: cleaner.clean,
    /** For a page that has started after the connection. */
    welcome: () => (client.status.state === 'off' ? undefined : messages.welcome()),
    picture: (id: string) => readPicture(client, id),
    upload: (input: unknown) => upload(client, input),
    gameTools: createGameTools({ client, cleaner, me: () => messages.me(), enabled: () => deps.enabled() && played }),

    /** Rejects a frame that no page may send; what the service refuses is an answer. */
    async request(given: unknown): Promise<RtAnswer> {
      const frame = objectOnly(given)
      if (!frame || !ALLOWED.has(frame.t)) throw new Error('Недопустимый запрос')
      try {
        const data = await client.request(cleaner.sanitize(frame as RtFrame))
        // A page that starts later gets the chats from here.
        if (NEW_CHATS.includes(frame.t)) messages.read({ t: 'chat', chat: data })
        return { ok: true, data }
      } catch (error) {
        const { code, retryAfterMs } = error as CommunityError
        return { ok: false, code: textOnly(code) ?? 'internal', message: messageOf(error), retryAfterMs }
      }
    },

    /** Types a stranger's suggestion for the user to decide about. */
    paste(paneId: string, suggestion: string): boolean {
      const text = cleanSuggestion(suggestion)
      if (!text) return false
      // Marked as a paste it is text also where a key would be an answer, such as the "1" of an agent's question.
      if (deps.takesPastes(paneId)) return deps.type(paneId, `${PASTE_START}${text}${PASTE_END}`)
      // To this program each line break is an Enter, and the lines would run.
      return deps.type(paneId, text.replace(/\s*\n\s*/g, ' '))
    },

    /** The account has another owner, or none. */
    changeUser() {
      live.stopAll()
      messages = createMessageWatch()
      client.forgetUser()
    },

    stop() {
      searches.endAll()
      live.stopAll()
      client.stop()
    },
  }
}

export type CommunityService = ReturnType<typeof createCommunityService>
