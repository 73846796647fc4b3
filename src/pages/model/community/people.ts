import { objectOrEmpty, without } from '#shared/base'
import { type CommunityProfile, each, lineOf, profileOf, userOf } from '#shared/online/community'
import { rt } from './request.ts'
import { type FrameHandlers, useCommunity } from './state.ts'

const { getState: get } = useCommunity

const PROFILES_AT_ONCE = 200
/** So that the ids of many frames go into one request. */
const PROFILES_AFTER_MS = 60

const pendingProfiles = new Set<number>()
let willAskForProfiles = false

const profilesById = (profiles: readonly CommunityProfile[]) =>
  Object.fromEntries(profiles.map((profile) => [profile.id, profile]))

async function askForProfiles() {
  willAskForProfiles = false
  const users = [...pendingProfiles].slice(0, PROFILES_AT_ONCE)
  for (const user of users) pendingProfiles.delete(user)
  const found = each(profileOf, await rt({ t: 'profile.get', users }).catch(() => []))
  if (found.length > 0) useCommunity.setState(({ profiles }) => ({ profiles: { ...profiles, ...profilesById(found) } }))
}

/** Asks for the profiles of users whom nobody has asked for yet; 0 stands for nobody. */
export function ensureProfiles(userIds: readonly number[]): void {
  const { profiles } = useCommunity.getState()
  for (const id of userIds) if (id > 0 && !profiles[id]) pendingProfiles.add(id)
  if (pendingProfiles.size === 0 || willAskForProfiles) return
  willAskForProfiles = true
  setTimeout(() => void askForProfiles(), PROFILES_AFTER_MS)
}

export async function askWhoIsOnline(): Promise<void> {
  const before = get().presence
  const entries = await rt<unknown>({ t: 'online' }).catch(() => undefined)
  if (!entries) return
  const present = each((entry) => {
    const { profile, status, work } = objectOrEmpty(entry)
    const user = profileOf(profile)
    return user && { user, status: lineOf(status), work: work ?? null }
  }, entries)
  useCommunity.setState(({ profiles, presence }) => ({
    profiles: { ...profiles, ...profilesById(present.map(({ user }) => user)) },
    // Whoever left while there was no connection is in no frame. What was pushed since the question is newer.
    presence: {
      ...Object.fromEntries(
        present
          .filter(({ user: { id } }) => presence[id] || !before[id])
          .map(({ user, status, work }) => [user.id, { status, work }]),
      ),
      ...Object.fromEntries(Object.entries(presence).filter(([id, entry]) => entry !== before[Number(id)])),
    },
  }))
}

export const peopleFrames: FrameHandlers = {
  presence({ user, status, work }) {
    const id = userOf(user)
    if (!id) return
    if (status === 'offline') {
      useCommunity.setState(({ presence }) => ({ presence: without(presence, id) }))
      return
    }
    useCommunity.setState(({ presence }) => ({
      presence: { ...presence, [id]: { status: lineOf(status), work: work ?? null } },
    }))
    ensureProfiles([id])
  },
  profile({ profile: given }) {
    const profile = profileOf(given)
    if (!profile) return
    useCommunity.setState(({ profiles, me }) => ({
      profiles: { ...profiles, [profile.id]: profile },
      me: me?.id === profile.id ? profile : me,
    }))
  },
}
