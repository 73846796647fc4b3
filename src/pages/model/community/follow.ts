import { isPopoutWindow } from '#pages/kit/system'
import { showCodeScreen } from '#pages/model/modes'
import { useStore } from '#pages/model/workspaces'
import { onlyTexts } from '#shared/base'
import { chatOf, each, profileOf, type RtFrame, type RtStatus } from '#shared/online/community'
import { chatFrames, loadMissedHistories, openChat, readSeen } from './chats.ts'
import { matchFrames } from './matches.ts'
import { askWhoIsOnline, ensureProfiles, peopleFrames } from './people.ts'
import { hasCommunity } from './request.ts'
import { endLive, roomFrames } from './rooms.ts'
import { type FrameHandlers, NOTHING_YET, useCommunity } from './state.ts'

const HANDLERS: FrameHandlers = {
  ...peopleFrames,
  ...chatFrames,
  ...matchFrames,
  ...roomFrames,
  /** Begins each connection: who the user is, and the user's chats. */
  welcome({ me: given, chats: listed, caps }) {
    const me = profileOf(given)
    const chats = each(chatOf, listed)
    const before = useCommunity.getState().me
    if (before && before.id !== me?.id) useCommunity.setState(NOTHING_YET)
    useCommunity.setState(({ profiles }) => ({
      me,
      chats: Object.fromEntries(chats.map((chat) => [chat.id, chat])),
      caps: onlyTexts(caps),
      profiles: me ? { ...profiles, [me.id]: me } : profiles,
    }))
    if (document.hasFocus()) readSeen()
    ensureProfiles(chats.flatMap(({ peer, last }) => [peer ?? 0, last?.author ?? 0]))
    void askWhoIsOnline()
  },
}

/** Takes in what the service pushes; a frame of an unknown type changes nothing. */
export function applyFrame(frame: RtFrame): void {
  if (Object.hasOwn(HANDLERS, frame.t)) HANDLERS[frame.t]!(frame)
}

function onStatus(status: RtStatus) {
  // A user who signs out leaves nothing for the next one to read, and a community that is off takes no messages.
  const isLeft = status.state === 'signin' || status.state === 'off'
  useCommunity.setState({ ...(isLeft && NOTHING_YET), status, statusAt: Date.now() })
  if (status.state === 'online') loadMissedHistories()
}

let follows = false

/** Follows the service; returns the function that ends it. */
export function followCommunity(): () => void {
  if (!hasCommunity() || follows) return () => {}
  follows = true
  window.addEventListener('focus', readSeen)
  const ends = [yelto.onRtStatus(onStatus), yelto.onRtEvent(applyFrame)]
  // Only the main window has the screen that a clicked notice opens.
  if (!isPopoutWindow()) {
    ends.push(
      yelto.onRtLiveStopped(endLive),
      yelto.onRtOpenChat((chatId) => {
        showCodeScreen()
        useStore.getState().openMessenger()
        void openChat(chatId)
      }),
    )
  }
  // Without an answer the first event tells the status.
  void yelto.rtStatus().then(onStatus, () => {})
  return () => {
    follows = false
    window.removeEventListener('focus', readSeen)
    for (const end of ends) end()
  }
}
