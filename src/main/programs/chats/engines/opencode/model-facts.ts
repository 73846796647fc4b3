import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#main/base/timing'
import { objectOrEmpty, onlyObjects, onlyTexts, wholeNumber } from '#shared/base'
import { isLoopbackEndpoint, normalizeEndpoint } from '#shared/programs/harness'
import type { Fields } from '../fields.ts'
import { managedHome } from './environment.ts'

type Env = Record<string, string>

/** Most servers do not have what is asked for, and say so at once. */
const ANSWER_MS = 3000
/** A large model is read from a slow disk for so long. */
const LOADING_MS = 3 * 60_000
/** OpenCode's own instructions and tools take about half of it. With less it would do nothing but shorten. */
const LEAST_CONTEXT = 24_000
/** OpenCode asks for no longer one. What the model thinks and the files that it writes count too. */
const LONGEST_ANSWER = 32_000

/**
 * What the server tells of a model on this machine. Without its limit, OpenCode never shortens a conversation by itself, and
 * Ollama silently leaves out its beginning, with the task. `sees`: else OpenCode keeps pictures from it.
 */
async function localModel(baseUrl: string, model: string, headers: Env, cancelled: AbortSignal) {
  const { origin } = new URL(baseUrl)
  async function ask(address: string, body?: object): Promise<Fields> {
    const signal = AbortSignal.any([cancelled, AbortSignal.timeout(body ? LOADING_MS : ANSWER_MS)])
    const request = body && { method: 'POST', body: JSON.stringify(body) }
    const response = await fetch(address, { ...request, headers, signal, redirect: 'error' }).catch(() => undefined)
    return objectOrEmpty(response?.ok ? await response.json().catch(() => undefined) : undefined)
  }
  const names = [model, `${model}:latest`]
  const entryIn = (models: unknown) => onlyObjects(models).find(({ id, name }) => names.includes(`${id ?? name}`))
  async function ofOllama(): Promise<Fields> {
    const { models } = await ask(`${origin}/api/ps`)
    if (!models) return {}
    const { capabilities } = await ask(`${origin}/api/show`, { model })
    // It knows the length only once it has loaded the model, which the first message would have it do anyway.
    if (!entryIn(models)) await ask(`${origin}/api/generate`, { model, stream: false })
    return { ...entryIn((await ask(`${origin}/api/ps`)).models), sees: onlyTexts(capabilities).includes('vision') }
  }

  const ofVllm = entryIn((await ask(`${baseUrl}/models`)).data)
  const ofStudio = entryIn((await ask(`${origin}/api/v0/models`)).data)
  const known = ofVllm?.max_model_len || ofStudio ? {} : await ofOllama()
  const context = wholeNumber(ofVllm?.max_model_len ?? ofStudio?.loaded_context_length ?? known.context_length)
  const output = Math.min(LONGEST_ANSWER, Math.floor(context / 4))
  return {
    limit: context < LEAST_CONTEXT ? undefined : { context, output },
    sees: known.sees || ofStudio?.type === 'vlm',
  }
}

/** What OpenCode's own list of services and their models tells, which it fetches and renews by itself. */
async function listedModel(baseUrl: string, model: string) {
  const list = readFile(join(managedHome(), 'cache', 'opencode', 'models.json'))
  // At its first start it has none yet.
  const services = objectOrEmpty(await list.then(parseJson).catch(() => undefined))
  const { origin } = new URL(baseUrl)
  const found = onlyObjects(Object.values(services))
    .filter(({ api }) => `${api}/`.startsWith(`${origin}/`))
    .map(({ models }) => objectOrEmpty(models)[model])
  const { limit, modalities } = objectOrEmpty(found.find(Boolean))
  const { context, input, output } = objectOrEmpty(limit)
  return {
    limit: wholeNumber(context) < LEAST_CONTEXT ? undefined : { context, input, output },
    sees: onlyTexts(objectOrEmpty(modalities).input).includes('image'),
  }
}

/** The stored connection with what can be known of its model. */
export async function withModelFacts(env: Env, cancelled: AbortSignal): Promise<Env> {
  const { YELTO_OPENCODE_LIMIT: known, YELTO_OPENCODE_MODEL: model, YELTO_OPENCODE_API_KEY: key } = env
  const baseUrl = normalizeEndpoint(env.YELTO_OPENCODE_BASE_URL)
  if (known || !model || !baseUrl) return env
  const headers: Env = key ? { authorization: `Bearer ${key}` } : {}
  const { limit, sees } = await (isLoopbackEndpoint(baseUrl)
    ? localModel(baseUrl, model, headers, cancelled)
    : listedModel(baseUrl, model))
  return {
    ...env,
    ...(limit && { YELTO_OPENCODE_LIMIT: JSON.stringify(limit) }),
    ...(sees && { YELTO_OPENCODE_SEES: 'true' }),
  }
}
