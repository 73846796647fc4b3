import { claudeHome, codexHome } from '#main/base/platform'
import { messageOf } from '#shared/base'
import type { AdapterCaps, ProviderId, ProviderProbe } from '#shared/programs/sessions'
import { claudeAdapter } from './claude/adapter.ts'
import { locateTranscript } from './claude/listing.ts'
import { codexAdapter } from './codex/adapter.ts'
import { locateCodexRollout } from './codex/rollouts.ts'
import { genericAdapter } from './generic.ts'
import { opencodeAdapter } from './opencode/adapter.ts'
import { opencodeHome } from './opencode/command.ts'
import type { AdapterContext, SessionAdapter } from './types.ts'

/** Where a conversation is, as a pane, a link or a page knows it. */
export interface ContextInput {
  cwd: string
  accountId?: string
  env?: Readonly<Record<string, string>>
  cmds?: Partial<Record<ProviderId, string>>
}

const DEFAULT_COMMANDS: Readonly<Record<ProviderId, string>> = {
  claude: 'claude',
  codex: 'codex',
  opencode: 'opencode',
  generic: '',
}

const NO_CONVERSATION = ['browser', 'files', 'phone', 'media', 'community', 'shell']

/** The program that stores a pane's conversation; undefined for a kind of pane that is unknown. */
export function providerForAgent(agent: string, customCommand = ''): ProviderId | undefined {
  if (NO_CONVERSATION.includes(agent)) throw new Error(`у панели «${agent}» нет беседы: переносить нечего`)
  if (agent === 'claude' || agent === 'codex') return agent
  if (agent !== 'custom') return undefined
  return /opencode/i.test(customCommand) ? 'opencode' : 'generic'
}

export const agentForProvider = (provider: ProviderId): 'claude' | 'codex' | 'custom' =>
  provider === 'claude' || provider === 'codex' ? provider : 'custom'

function homeFor(provider: ProviderId, { cwd, env = {} }: ContextInput): string {
  switch (provider) {
    case 'claude':
      return env.CLAUDE_CONFIG_DIR || claudeHome()
    case 'codex':
      return env.CODEX_HOME || codexHome()
    case 'opencode':
      return opencodeHome(env)
    case 'generic':
      return cwd
  }
}

export const contextFor = (provider: ProviderId, input: ContextInput): AdapterContext => ({
  home: homeFor(provider, input),
  cwd: input.cwd,
  ...(input.accountId !== undefined && { accountId: input.accountId }),
  env: input.env ?? {},
  cmd: input.cmds?.[provider] || DEFAULT_COMMANDS[provider],
})

/** The session file of a live pane; searches no further than a spawn can wait. */
async function locateForPane(
  provider: ProviderId,
  sessionId: string,
  input: ContextInput,
): Promise<string | undefined> {
  const { home, cwd } = contextFor(provider, input)
  if (provider === 'claude') return locateTranscript(home, cwd, sessionId, { shallow: true })
  return provider === 'codex' ? locateCodexRollout(sessionId, home) : undefined
}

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

export const sessionRegistry = createSessionRegistry({
  claude: claudeAdapter,
  codex: codexAdapter,
  opencode: opencodeAdapter,
  generic: genericAdapter,
})

export type SessionRegistry = ReturnType<typeof createSessionRegistry>
