/** A saved login as pages see it: never with its password. */
export interface SavedLoginView {
  id: string
  profileId: string
  origin: string
  /** Empty for a login that is only a password. */
  username: string
  note?: string
  createdAt: number
  updatedAt: number
  lastUsedAt?: number
  timesUsed?: number
  /** No password is stored. */
  empty?: true
}

/** An absent password or note keeps the stored one. */
export interface LoginInput extends Pick<SavedLoginView, 'profileId' | 'origin' | 'username' | 'note'> {
  id?: string
  password?: string
}

export interface LoginsStatus {
  /** The system's keychain can seal passwords now. */
  encrypted: boolean
  count: number
  path: string
}

/** A site whose passwords the human does not want to be asked about. */
export type NeverSaved = Pick<SavedLoginView, 'profileId' | 'origin'>

export interface SaveOffer {
  /** Names the offer in the human's answer: another one may have come meanwhile. */
  id: number
  origin: string
  username: string
  /** The login is saved already, with another password. */
  update: boolean
}

/** "username": the first step of a login in two steps. */
export type LoginStage = 'password' | 'username' | 'none'

export interface FillLoginResult {
  ok: boolean
  username: string
  stage: LoginStage
  filled: ('username' | 'password')[]
  submitted: boolean
  /** "enter": there was neither a button nor a form, so it is not known whether anything was sent. */
  submitVia?: 'button' | 'form' | 'enter'
  error?: string
}
