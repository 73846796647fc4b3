import type { DesktopWindow, Keychain, SystemOpener } from '#desktop'
import type { Result } from '#shared/base'
import type { NewProfile, ProfileCopy, ProfileCopyOrder, ProfilesSnapshot } from '#shared/window/profiles'
import { copyCategory } from './copy-categories.ts'
import { activeProfileId } from './data-roots.ts'
import { liveProfiles } from './instance-markers.ts'
import { copyBetween, createProfile, fillingNotice } from './profile-copy.ts'
import { launchProfileProcess, waitProfileUp } from './profile-process.ts'
import { deleteProfile, renameProfile, setActiveProfile } from './profile-registry.ts'
import { profileSize, profilesSnapshot } from './profile-snapshot.ts'

export interface ProfileRequestDeps {
  mainWindow(): Pick<DesktopWindow, 'isMinimized' | 'restore' | 'focus'> | undefined
  openPath: SystemOpener['openPath']
  keychain: Keychain
  /** Programs run on in the panes of a profile that is closed. */
  hasPrograms(profileId: string): Promise<boolean>
  launch?: typeof launchProfileProcess
  waitUp?: typeof waitProfileUp
}

function refuseWhileFilled(id: string): void {
  const refusal = fillingNotice(id)
  if (refusal) throw new Error(refusal)
}

const failure = (error: unknown) => ({ ok: false as const, error: (error as Error).message })

const withLabels = ({ copied, empty, ...report }: ProfileCopy): ProfileCopy => {
  const labels = (ids: string[]) => ids.map((id) => copyCategory(id)?.label ?? id)
  return { copied: labels(copied), empty: labels(empty), ...report }
}

/** What pages may ask about profiles, one member for each channel of the family "profiles:". */
export function createProfileRequests({
  mainWindow,
  openPath,
  keychain,
  hasPrograms,
  launch = launchProfileProcess,
  waitUp = waitProfileUp,
}: ProfileRequestDeps) {
  return {
    list: profilesSnapshot,
    size: profileSize,

    async create(wanted: NewProfile) {
      const { entry, copy } = await createProfile(wanted, keychain)
      return { ok: true as const, id: entry.id, snapshot: profilesSnapshot(), copy: withLabels(copy) }
    },

    rename({ id, name, emoji }: { id: string; name: string; emoji?: string }): ProfilesSnapshot {
      renameProfile(id, name, emoji)
      return profilesSnapshot()
    },

    async delete(id: string): Promise<Result<{ snapshot: ProfilesSnapshot }>> {
      try {
        refuseWhileFilled(id)
        await deleteProfile(id, hasPrograms)
        return { ok: true, snapshot: profilesSnapshot() }
      } catch (error) {
        return failure(error)
      }
    },

    async copy(order: ProfileCopyOrder): Promise<ProfileCopy & { ok: boolean }> {
      if (order.to === activeProfileId() || liveProfiles().has(order.to)) {
        const refusal = 'Профиль запущен: закройте его окно и импортируйте из другого профиля'
        return { ok: false, copied: [], empty: [], errors: [refusal], collisions: [] }
      }
      const { from, to, categories, collisions } = order
      const report = withLabels(await copyBetween(from, to, categories, { keychain, collisions }))
      return { ok: report.errors.length + report.collisions.length === 0, ...report }
    },

    async reveal(id: string): Promise<boolean> {
      const profile = profilesSnapshot().profiles.find((entry) => entry.id === id)
      return profile !== undefined && (await openPath(profile.root)) === ''
    },

    async switch(id: string): Promise<Result<{ current?: true; running?: true }>> {
      try {
        refuseWhileFilled(id)
        // not the start-up profile: that one can't be deleted, so the profile opened last would be stuck
        setActiveProfile(id, false)
        if (id === activeProfileId()) {
          const window = mainWindow()
          if (window?.isMinimized()) window.restore()
          window?.focus()
          return { ok: true, current: true }
        }
        const running = liveProfiles().has(id)
        await launch(id)
        if (running) return { ok: true, running: true }
        if (await waitUp(id)) return { ok: true }
        throw new Error('Окно профиля не открылось за 25 секунд — проверьте антивирус и попробуйте ещё раз')
      } catch (error) {
        return failure(error)
      }
    },
  }
}

export type ProfileRequests = ReturnType<typeof createProfileRequests>
