// How Claude Code and OpenCode are pointed at the bridge.

import { type RouterLaunch, WITHOUT_CLOUDS } from '#main/programs/network'
import { isRecord, parsedOrNothing } from '#shared/base'
import type { RouterModel } from '#shared/online/router'

export const ROUTER_DEFAULT_MODEL = 'anthropic/claude-haiku-5.5'
export const OPENCODE_ROUTER_KEY_ENV = 'YELTO_ROUTER_API_KEY'
/** Every turn is paid by the token, so a conversation is compacted early. */
const ROUTER_CONTEXT_CAP = 90_000
/** Claude Code takes a smaller one for this, with a warning at each start; without any it counts on a million. */
const LEAST_COMPACT_WINDOW = 100_000
const ROUTER_FALLBACK_MAX_OUTPUT = 8192
const OPENCODE_MODELS = 40
const PROVIDER = 'yelto-router'

interface Limits {
  maxOutput?: number
  context?: number
}

type OfferedModel = Pick<RouterModel, 'id'> & Partial<RouterModel>

export const limitsOf = ({ maxOutput = 0, context = 0 }: Limits) => ({
  context: context > 0 ? Math.min(context, ROUTER_CONTEXT_CAP) : ROUTER_CONTEXT_CAP,
  output: maxOutput > 0 ? maxOutput : ROUTER_FALLBACK_MAX_OUTPUT,
})

const MODEL_VARIABLES = [
  'ANTHROPIC_MODEL',
  'ANTHROPIC_DEFAULT_OPUS_MODEL',
  'ANTHROPIC_DEFAULT_SONNET_MODEL',
  'ANTHROPIC_DEFAULT_HAIKU_MODEL',
  'ANTHROPIC_DEFAULT_FABLE_MODEL',
  'CLAUDE_CODE_SUBAGENT_MODEL',
]

export function routerClaudeEnv(bridge: { port: number; token: string; model: string } & Limits): RouterLaunch {
  const { port, token, model } = bridge
  const { context, output } = limitsOf(bridge)
  const settingsEnv = {
    ...WITHOUT_CLOUDS,
    ANTHROPIC_BASE_URL: `http://127.0.0.1:${port}`,
    ...Object.fromEntries(MODEL_VARIABLES.map((name) => [name, model])),
    CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(output),
    CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(context),
    CLAUDE_CODE_AUTO_COMPACT_WINDOW: String(Math.max(context, LEAST_COMPACT_WINDOW)),
    CLAUDE_AUTOCOMPACT_PCT_OVERRIDE: '75',
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    ANTHROPIC_API_KEY: '',
    CLAUDE_CODE_OAUTH_TOKEN: '',
  }
  // The settings are written to a file, so the token stays out of them.
  return { env: { ...settingsEnv, ANTHROPIC_AUTH_TOKEN: token }, settingsEnv, model }
}

export function routerOpenCodeConfig(models: readonly OfferedModel[], selected: string, baseURL: string) {
  const offered = models.filter(({ id, live, featured }) => id === selected || live || featured)
  if (!offered.some(({ id }) => id === selected)) offered.unshift({ id: selected })
  // The selected model stays, wherever it stands.
  const room = offered.findIndex(({ id }) => id === selected) < OPENCODE_MODELS ? OPENCODE_MODELS : OPENCODE_MODELS - 1
  const entries = offered
    .filter(({ id }, place) => place < room || id === selected)
    .map((model) => [model.id, { name: model.label || model.id, limit: limitsOf(model) }] as const)
  const provider = {
    npm: '@ai-sdk/openai-compatible',
    name: 'Yelto Router',
    options: { baseURL, apiKey: `{env:${OPENCODE_ROUTER_KEY_ENV}}` },
    models: Object.fromEntries(entries),
  }
  return { provider: { [PROVIDER]: provider }, model: `${PROVIDER}/${selected}` }
}

/** The user's own providers stay beside ours. */
export function mergeOpenCodeContent(existing: string | undefined, ours: { provider: object }): string {
  const theirs = parsedOrNothing(existing ?? '')
  const base = isRecord(theirs) ? theirs : {}
  const providers = isRecord(base.provider) ? base.provider : {}
  return JSON.stringify({ ...base, ...ours, provider: { ...providers, ...ours.provider } })
}
