import { messageOf } from '#shared/base'
import {
  type AdapterCaps,
  agentForProvider,
  type ProviderId,
  type ProviderProbe,
  providerOfPane,
} from '#shared/programs/sessions'
import { claudeStore } from './claude/store.ts'
import { codexStore } from './codex/store.ts'
import { genericStore } from './generic.ts'
import { opencodeStore } from './opencode/store.ts'
import type { AdapterContext, SessionAdapter, SessionStore } from './types.ts'

/** Where a conversation is, as a pane, a link or a page knows it. */
export interface ContextInput {
  cwd: string
  accountId?: string
  env?: Readonly<Record<string, string>>
  cmds?: Partial<Record<ProviderId, string>>
}

/** In the order in which pages list the programs. A new program's folder is named here. */
export const SESSION_STORES: Readonly<Record<ProviderId, SessionStore>> = {
  claude: claudeStore,
  codex: codexStore,
  opencode: opencodeStore,
  generic: genericStore,
}

const NO_CONVERSATION = ['browser', 'files', 'phone', 'media', 'community', 'shell']

/** The program that stores the conversation of such a pane; undefined for a kind of pane that is unknown. */
export function providerForAgent(agent: string, customCommand?: string): ProviderId | undefined {
  if (NO_CONVERSATION.includes(agent)) throw new Error(`у панели «${agent}» нет беседы: переносить нечего`)
  return providerOfPane({ agent, customCommand })
}

export const contextFor = (provider: ProviderId, input: ContextInput): AdapterContext => ({
  home: SESSION_STORES[provider].home(input.env ?? {}, input.cwd),
  cwd: input.cwd,
  ...(input.accountId !== undefined && { accountId: input.accountId }),
  env: input.env ?? {},
  cmd: input.cmds?.[provider] || (provider === 'generic' ? '' : provider),
})

const locateForPane = async (provider: ProviderId, sessionId: string, input: ContextInput) =>
  SESSION_STORES[provider].locateForPane?.(sessionId, contextFor(provider, input))

/** The adapters of all programs, in the order in which pages list them. */
export function createSessionRegistry(adapters: Readonly<Record<ProviderId, SessionAdapter>>) {
  async function probeProviders(input: ContextInput): Promise<ProviderProbe[]> {
    return Promise.all(
      (Object.keys(adapters) as ProviderId[]).map(async (provider) => {
        const { caps } = adapters[provider]
        try {
          return { provider, caps, ...(await adapters[provider].probe(contextFor(provider, input))) }
        } catch (error) {
          return { provider, caps, available: false, note: messageOf(error) }
        }
      }),
    )
  }

  return {
    ADAPTERS: adapters,
    /** What isn't known is handed over as a text. */
    adapterFor: (provider: string): SessionAdapter =>
      Object.hasOwn(adapters, provider) ? adapters[provider as ProviderId] : adapters.generic,
    probeProviders,
    availableProviders: async (input: ContextInput): Promise<AdapterCaps[]> =>
      (await probeProviders(input)).filter(({ available }) => available).map(({ caps }) => caps),
    agentForProvider,
    providerForAgent,
    contextFor,
    locateForPane,
  }
}

export const sessionRegistry = createSessionRegistry(
  Object.fromEntries(Object.entries(SESSION_STORES).map(([provider, { adapter }]) => [provider, adapter])) as Record<
    ProviderId,
    SessionAdapter
  >,
)

export type SessionRegistry = ReturnType<typeof createSessionRegistry>
