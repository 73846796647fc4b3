/** The signed-in account; a guest has none of the three. Only who has an address counts as signed in. */
export interface Account {
  userId?: string
  displayName?: string
  email?: string
}

/** Who is signed in, without fields when nobody is. */
export interface AccountAnswer extends Account {
  /** Somebody may be, whom a locked key ring hides. */
  unreadable?: true
}

export interface AccountService {
  /** This build names an address to sign in at. */
  available: boolean
  /** The account's site, for its terms and lost passwords. Empty when the build names none. */
  site: string
}
