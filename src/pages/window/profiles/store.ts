import { create } from 'zustand'
import type { ProfilesSnapshot, ProfileView } from '#shared/window/profiles'

export interface ProfileStore {
  /** the profile of this window */
  active?: ProfileView
  count: number
  modal: boolean
  setModal(open: boolean): void
  refresh(): Promise<void>
  take(snapshot: ProfilesSnapshot): void
}

export const useProfileStore = create<ProfileStore>((set, get) => ({
  active: undefined,
  count: 1,
  modal: false,
  setModal: (modal) => set({ modal }),
  async refresh() {
    try {
      get().take(await yelto.profilesList())
    } catch {
      // only a name in the menu: the dialog itself tells what is wrong
    }
  },
  take: ({ active, profiles }) => set({ active: profiles.find(({ id }) => id === active), count: profiles.length }),
}))

export const openProfiles = (): void => useProfileStore.getState().setModal(true)
