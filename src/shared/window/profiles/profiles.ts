export interface ProfileEntry {
  id: string
  name: string
  emoji: string
  createdAt: number
  usedAt?: number
  builtin?: true
}

export interface ProfileView extends ProfileEntry {
  root: string
  /** Ids of the categories that a copy from this profile would find something in. */
  hasData: string[]
  running: boolean
}

export interface ProfilesSnapshot {
  /** The profile of this window. */
  active: string
  /** The profile of a start without one. */
  startup: string
  profiles: ProfileView[]
  categories: { id: string; label: string; hint: string; sensitive: boolean }[]
}

/** Categories by their labels. */
export interface ProfileCopy {
  copied: string[]
  empty: string[]
  errors: string[]
  /**
   * What both profiles have and what differs, by name; without names it is all of the category. Then nothing was copied:
   * the user has to decide first.
   */
  collisions: { category: string; names: string[] }[]
}

/** Of what differs, the copied profile's counts, or the one that is there stays. */
export type CollisionChoice = 'replace' | 'keep'

export interface NewProfile {
  name: string
  emoji: string
  /** The profile from which the categories are copied. */
  copyFrom?: string
  categories?: string[]
}

export interface ProfileRename {
  id: string
  name: string
  emoji?: string
}

export interface ProfileCopyOrder {
  from: string
  to: string
  categories: string[]
  collisions?: CollisionChoice
}
