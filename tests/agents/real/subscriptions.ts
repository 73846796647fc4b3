import { execFileSync } from 'node:child_process'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import { PROGRAMS } from './programs.ts'

// Both vendors' services beside the model, as far as the programs ask them who is signed in and how much is left.

const HOUR_S = 3600
const ACCOUNT = 'account-1'

const seconds = () => Math.floor(Date.now() / 1000)

const claudeUsage = () => ({
  five_hour: { utilization: 10, resets_at: new Date((seconds() + HOUR_S) * 1000).toISOString() },
  seven_day: { utilization: 20, resets_at: new Date((seconds() + 72 * HOUR_S) * 1000).toISOString() },
})

const codexWindow = (used_percent: number, hours: number) => ({
  used_percent,
  limit_window_seconds: hours * HOUR_S,
  reset_after_seconds: HOUR_S,
  reset_at: seconds() + HOUR_S,
})

/** Codex knows the models of its own time; its vendor sends the list anew. */
const codexModels = () =>
  JSON.parse(
    execFileSync(join(PROGRAMS, 'codex'), ['debug', 'models', '--bundled'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }),
  )

const ANSWERS: Readonly<Record<string, () => object>> = {
  '/v1/models': codexModels,
  '/api/oauth/usage': claudeUsage,
  '/backend-api/wham/usage': () => ({
    plan_type: 'plus',
    rate_limit: {
      allowed: true,
      limit_reached: false,
      primary_window: codexWindow(10, 5),
      secondary_window: codexWindow(20, 168),
    },
    credits: { has_credits: false, unlimited: false, balance: '0' },
  }),
  '/backend-api/wham/accounts/check': () => ({
    accounts: [
      {
        id: ACCOUNT,
        plan_type: 'plus',
        workspace_backend_origin: 'https://chatgpt.com',
        account_routing_override: 'us',
      },
    ],
  }),
}

/** Answers what is no question to a model; false when it is one. */
export function answerVendor({ url = '' }: IncomingMessage, response: ServerResponse): boolean {
  const answer = ANSWERS[url.split('?')[0] ?? '']
  if (answer) response.writeHead(200, { 'content-type': 'application/json' }).end(JSON.stringify(answer()))
  return answer !== undefined
}

const encoded = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url')

/** The files with which both programs are signed in to a subscription at this service. */
export function subscriptionFiles(service: string, project: string): Record<string, string> {
  const claims = {
    email: 'user@example.org',
    exp: seconds() + 1000 * HOUR_S,
    'https://api.openai.com/auth': {
      chatgpt_plan_type: 'plus',
      chatgpt_account_id: ACCOUNT,
      chatgpt_user_id: 'user-1',
    },
  }
  const token = `${encoded({ alg: 'none', typ: 'JWT' })}.${encoded(claims)}.${encoded({})}`
  const claude = {
    accessToken: 'sk-ant-oat01-local',
    refreshToken: 'sk-ant-ort01-local',
    expiresAt: Date.now() + 24 * HOUR_S * 1000,
    scopes: ['user:inference', 'user:profile'],
    subscriptionType: 'max',
  }
  const tokens = { id_token: token, access_token: token, refresh_token: 'local', account_id: ACCOUNT }
  return {
    '.claude.json': JSON.stringify({
      hasCompletedOnboarding: true,
      oauthAccount: { accountUuid: ACCOUNT, emailAddress: claims.email, organizationUuid: 'organisation-1' },
      projects: { [project]: { hasTrustDialogAccepted: true } },
    }),
    '.claude/.credentials.json': JSON.stringify({ claudeAiOauth: claude }),
    '.codex/auth.json': JSON.stringify({ OPENAI_API_KEY: null, tokens, last_refresh: new Date().toISOString() }),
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
