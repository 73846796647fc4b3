import { isRecord, isText, onlyTexts } from '#shared/base'
import type { ExtensionManifest } from '#shared/library/items'
import type { AiProtocol, AiProvider, NetworkProvider } from '../manager/providers.ts'
import { networkRule } from '../packages/index.ts'

const PROVIDER_ID = /^[a-z][a-z0-9_-]{0,50}$/
const MODEL_ID = /^[\w./:-]{1,150}$/
const MODELS = 200
const CONFIG_LENGTH = 100_000
const PROTOCOLS: readonly AiProtocol[] = ['anthropic-messages', 'openai-responses', 'openai-chat-completions']

const isModel = (value: unknown): value is AiProvider['models'][number] =>
  isRecord(value) && isText(value.id) && MODEL_ID.test(value.id) && isText(value.title)

/** Fails unless the manifest allows the provider's address. */
export function aiProvider(given: unknown, manifest: ExtensionManifest): AiProvider {
  const { id, title, credentialId, protocols, models, baseUrl } = isRecord(given) ? given : {}
  const known = PROTOCOLS.filter((protocol) => onlyTexts(protocols).includes(protocol))
  if (
    !isText(id) ||
    !PROVIDER_ID.test(id) ||
    !isText(title) ||
    !isText(credentialId) ||
    known.length === 0 ||
    known.length !== new Set(protocols as unknown[]).size ||
    !Array.isArray(models) ||
    models.length > MODELS ||
    !models.every(isModel)
  ) {
    throw new Error('Неверный AI-провайдер')
  }
  const address = String(baseUrl)
  networkRule(manifest, new URL(address), 'POST')
  return { id, title, credentialId, protocols: known, models, baseUrl: address }
}

export function networkProvider(given: unknown): NetworkProvider {
  const { id, title, config } = isRecord(given) ? given : {}
  if (!isText(id) || !PROVIDER_ID.test(id) || !isText(title) || !isText(config) || config.length > CONFIG_LENGTH) {
    throw new Error('Неверный сетевой провайдер')
  }
  return { id, title, config }
}
