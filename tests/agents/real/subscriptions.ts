import { execFileSync } from 'node:child_process'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { PROGRAMS } from './programs.ts'

// Both vendors' services beside the model, as far as the programs ask them who is signed in and how much is left.

const HOUR_S = 3600
const ACCOUNT = 'account-1'

const seconds = () => Math.floor(Date.now() / 1000)

/** A limit that an account has reached. */
export interface UsedUp {
  window: 'five_hour' | 'seven_day' | 'seven_day_opus' | 'overage'
  /** in seconds since the epoch */
  resetsAt: number
  /** requests to other models are answered */
  model?: string
  /** The answers on usage do not tell of it, as with the budget of an organisation. */
  untold?: boolean
}

/** What the vendors know of the accounts, each by its name. */
export interface Accounts {
  usedUp: Map<string, UsedUp>
  /** Their logins are taken no more. */
  signedOut: Set<string>
}

/** The account of a request: the user's first ones are "claude" and "codex", others have their names in their tokens. */
export function accountOf({ headers: { authorization = '' } }: IncomingMessage): string {
  const [, claude] = /sk-ant-oat01-(\w+?)-/.exec(authorization) ?? []
  if (claude) return claude
  const [, claims] = authorization.split('.')
  if (!claims) return 'claude'
  const email = /"email":"(.+?)@/.exec(Buffer.from(claims, 'base64url').toString())?.[1]
  return email === 'user' ? 'codex' : `${email}`
}

function claudeUsage(used: UsedUp | undefined) {
  const share = (window: string, utilization: number, hours: number) => {
    const isUsedUp = used?.window === window && !used.untold
    const resets_at = new Date((isUsedUp ? used.resetsAt : seconds() + hours * HOUR_S) * 1000).toISOString()
    return { [window]: { utilization: isUsedUp ? 100 : utilization, resets_at } }
  }
  return { ...share('five_hour', 10, 1), ...share('seven_day', 20, 72), ...share('seven_day_opus', 30, 72) }
}

function codexWindow(used: UsedUp | undefined, window: string, percent: number, hours: number) {
  const isUsedUp = used?.window === window && !used.untold
  const reset_at = isUsedUp ? used.resetsAt : seconds() + HOUR_S
  return {
    used_percent: isUsedUp ? 100 : percent,
    limit_window_seconds: hours * HOUR_S,
    reset_after_seconds: reset_at - seconds(),
    reset_at,
  }
}

/** Codex knows the models of its own time; its vendor sends the list anew. */
const codexModels = () =>
  JSON.parse(
    execFileSync(join(PROGRAMS, 'codex'), ['debug', 'models', '--bundled'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }),
  )

export const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const ANSWERS: Readonly<Record<string, (used: UsedUp | undefined) => object>> = {
  '/v1/models': codexModels,
  '/v1/images/generations': () => ({ created: seconds(), data: [{ b64_json: PIXEL }] }),
  '/api/oauth/usage': claudeUsage,
  '/backend-api/wham/usage': (used) => ({
    plan_type: 'plus',
    rate_limit: {
      allowed: true,
      limit_reached: used !== undefined && !used.untold,
      primary_window: codexWindow(used, 'five_hour', 10, 5),
      secondary_window: codexWindow(used, 'seven_day', 20, 168),
    },
    credits: { has_credits: false, unlimited: false, balance: '0' },
  }),
  '/backend-api/wham/accounts/check': () => ({
    accounts: [ACCOUNT, 'account-2'].map((id) => ({
      id,
      plan_type: 'plus',
      workspace_backend_origin: 'https://chatgpt.com',
      account_routing_override: 'us',
    })),
  }),
}

/** Answers what is no question to a model; false when it is one. */
export function answerVendor(request: IncomingMessage, response: ServerResponse, accounts: Accounts): boolean {
  const path = request.url?.split('?')[0] ?? ''
  const answer = ANSWERS[path]
  const account = accountOf(request)
  // The tokens of further accounts of Claude Code may only ask models.
  const mayAsk = path !== '/api/oauth/usage' || account === 'claude'
  const status = accounts.signedOut.has(account) ? 401 : mayAsk ? 200 : 403
  const body = status === 200 ? answer?.(accounts.usedUp.get(account)) : refusalOf(status)
  if (answer) response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  return answer !== undefined
}

export const refusalOf = (status: number): object => ({
  type: 'error',
  error:
    status === 401
      ? { type: 'authentication_error', message: 'OAuth token has been revoked' }
      : { type: 'permission_error', message: 'OAuth token does not meet scope requirement user:profile' },
})

/** A login token for a further account of Claude Code. */
export const claudeToken = (name: string): string => `sk-ant-oat01-${name}-${'x1'.repeat(45)}`

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** With this `auth.json` Codex is signed in to a subscription. */
export function codexLogin(name: string, account = ACCOUNT): string {
  const claims = {
    email: `${name}@example.org`,
    exp: seconds() + 1000 * HOUR_S,
    'https://api.openai.com/auth': {
      chatgpt_plan_type: 'plus',
      chatgpt_account_id: account,
      chatgpt_user_id: 'user-1',
    },
  }
  const token = `${encoded({ alg: 'none', typ: 'JWT' })}.${encoded(claims)}.${encoded({})}`
  const tokens = { id_token: token, access_token: token, refresh_token: 'local', account_id: account }
  return JSON.stringify({ OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() })
}

/** The files with which both programs are signed in to a subscription at this service. */
export function subscriptionFiles(service: string, project: string): Record<string, string> {
  const claude = {
    accessToken: 'sk-ant-oat01-local',
    refreshToken: 'sk-ant-ort01-local',
    expiresAt: Date.now() + 24 * HOUR_S * 1000,
    scopes: ['user:inference', 'user:profile'],
    subscriptionType: 'max',
  }
  return {
    '.claude.json': JSON.stringify({
      hasCompletedOnboarding: true,
      oauthAccount: { accountUuid: ACCOUNT, emailAddress: 'user@example.org', organizationUuid: 'organisation-1' },
      projects: { [project]: { hasTrustDialogAccepted: true } },
    }),
    '.claude/.credentials.json': JSON.stringify({ claudeAiOauth: claude }),
    '.codex/auth.json': codexLogin('user'),
    '.codex/config.toml': `
check_for_update_on_startup = false
chatgpt_base_url = "${service}/backend-api"
model = "gpt-6-sol"
model_provider = "local"
[model_providers.local]
name = "Local"
base_url = "${service}/v1"
wire_api = "responses"
requires_openai_auth = true
request_max_retries = 0
stream_max_retries = 0
[projects."${project}"]
trust_level = "trusted"
`,
  }
}
