import type { Yelto } from '#bridge'

type Requests =
  | 'profilesList'
  | 'profilesSize'
  | 'profilesCreate'
  | 'profilesRename'
  | 'profilesDelete'
  | 'profilesCopy'
  | 'profilesReveal'
  | 'profilesSwitch'

/** Asked for at each call: the page's object is there before the page, but not before a test. */
export const bridge = () => globalThis.yelto as Required<Pick<Yelto, Requests>>
