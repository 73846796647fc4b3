// What the guard takes from the model router.

type Env = Record<string, string>

export interface RouterLaunch {
  env: Env
  settingsEnv: Env
  apiKeyHelper?: string
  model: string
}

export interface RouterHooks {
  claude(): Promise<RouterLaunch | { block: string }>
  /** Nothing while the user keeps the router out of OpenCode. */
  opencode(): Promise<{ env: Env; note?: string } | undefined>
  ready(): Promise<boolean>
  /** The one that the user has chosen for its account. */
  model(): string
  /** The one that it serves OpenCode with; nothing while the user keeps it out of there. */
  opencodeModel(): string | undefined
  /** The router's service answers on the route of its account. */
  reachable(): Promise<boolean>
}
