/** The public addresses. Jira has none of that kind: each team has its own. */
export const INTEGRATION_BASES = {
  github: 'https://api.github.com',
  gitlab: 'https://gitlab.com/api/v4',
  jira: '',
  linear: 'https://api.linear.app',
  sentry: 'https://sentry.io/api/0',
} as const

export type IntegrationProvider = keyof typeof INTEGRATION_BASES

export const INTEGRATION_PROVIDERS = Object.keys(INTEGRATION_BASES) as IntegrationProvider[]

/** Code hosts have pull requests and checks; the other services only issues. */
export const isCodeHost = (provider: IntegrationProvider): boolean => provider === 'github' || provider === 'gitlab'

export interface IntegrationConnection {
  id: string
  provider: IntegrationProvider
  label: string
  baseUrl: string
  /** What the connection points at: a repository, a project, or the key of a project or team. */
  resource: string
  /** Of the token's owner, for Jira only. */
  email?: string
}

export interface ConnectionInput extends IntegrationConnection {
  secret: string
  /** The user lets the token be sent to that address. */
  confirmed: boolean
}

export type TrackerKind = 'issues' | 'pulls' | 'checks'

export interface TrackerItem {
  id: string
  title: string
  body: string
  /** Empty when the provider gave no safe address. */
  url: string
  state: string
  kind: 'issue' | 'pull' | 'check'
}

export interface TrackerPage {
  items: TrackerItem[]
  /** The cursor of the following page. */
  next?: string
}

export interface PullRequest {
  /** Of the operation. The same id never opens a second request. */
  id: string
  connectionId: string
  title: string
  body: string
  head: string
  base: string
  /** The full commit id that the head branch must have at the provider. */
  expectedHead: string
  draft: boolean
}

export interface PullInput extends PullRequest {
  confirmed: boolean
}

/** The receipt of a pull request. "unknown": it may have been opened, and only reading can tell. */
export interface IntegrationOperation {
  id: string
  connectionId: string
  digest: string
  createdAt: number
  state: 'pending' | 'done' | 'rejected' | 'unknown'
  input: PullRequest
  item?: TrackerItem
  message?: string
}

export interface BranchHead {
  branch: string
  sha: string
}
