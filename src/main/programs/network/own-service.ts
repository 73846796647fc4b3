import { join } from 'node:path'
import { isUntrusted } from '#main/base/http'
import { claudeHome, codexConfig, readForeignObject } from '#main/base/platform'
import { objectOrEmpty } from '#shared/base'
import { isLoopbackEndpoint } from '#shared/programs/harness'
import type { AccountProvider } from '#shared/programs/network'

const ADDRESSES: Record<AccountProvider, () => Promise<unknown>> = {
  async claude() {
    const settings = await readForeignObject(join(claudeHome(), 'settings.json'))
    return { ...process.env, ...objectOrEmpty(settings?.env) }.ANTHROPIC_BASE_URL
  },
  async codex() {
    const { model_provider, model_providers } = codexConfig()
    return objectOrEmpty(objectOrEmpty(model_providers)[String(model_provider)]).base_url
  },
}

/**
 * Where the user himself has the program find its models, such as his company's gateway. What runs on this computer is always in
 * reach, and tells nothing of the network behind it.
 */
export async function ownService(program: AccountProvider): Promise<string | undefined> {
  // Many users have no such file, and a damaged one the program reports.
  const address = String(await ADDRESSES[program]().catch(() => ''))
  return URL.canParse(address) && !isLoopbackEndpoint(address) ? address : undefined
}

/**
 * Companies sign their gateways' certificates themselves. Agent programs trust these by the system's settings or their own, and the
 * application may not: a gateway that it only doesn't trust is in reach.
 */
export const isInReach = (own: string | undefined, error: unknown): boolean => own !== undefined && isUntrusted(error)
