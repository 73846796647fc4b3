// What the main process and the autofill script of a web page say to each other.

import type { FillLoginResult, LoginStage } from '#shared/browser'

/** "new": a registration. "change": a form with the old password and a new one. */
export type CaptureKind = 'login' | 'new' | 'change'

/** What a page's script reports. It names no origin: that is taken from the frame, as the browser knows it. */
export type AutofillMessage =
  { type: 'captured'; username: string; password: string; kind: CaptureKind } | { type: 'username'; username: string }

export interface LoginFormProbe {
  stage: LoginStage
  newPassword: 'typed' | 'empty' | 'none'
}

export interface LoginFillRequest {
  origin: string
  username: string
  /** Empty on the first step of a login in two steps. */
  password: string
  submit: boolean
}

export type LoginFillReply = Omit<FillLoginResult, 'username' | 'stage'>

/** The global `yeltoAutofill` of the script's world. */
export interface Autofill {
  scan(): LoginFormProbe
  fill(request: LoginFillRequest): LoginFillReply
}
