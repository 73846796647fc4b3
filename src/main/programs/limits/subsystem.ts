import { configuration, type KeyStore, profileEnv, type Settings } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import type { Shell } from '#main/window/shell'
import type { LimitCandidateSpec, ProviderAvailability } from '#shared/programs/limits'
import { type LimitedPane, limitCandidates } from './availability/candidates.ts'
import { createAvailability } from './availability/check.ts'
import { createClaudePool } from './claude/pool.ts'
import { createClaudeUsage } from './claude/vendor.ts'
import { createCodexSource } from './codex/source.ts'
import { endConversations } from './conversation.ts'
import { createLimitsWatch } from './watch.ts'

export interface LimitsDeps {
  settings: Settings
  shell: Pick<Shell, 'broadcast' | 'ui'>
  keys: Pick<KeyStore, 'storedSecretEnv'>
  network: Network
}

/** How much of the subscriptions is used, and whether an account can work now. */
export function createLimits({ settings, shell, keys, network }: LimitsDeps) {
  const usage = createClaudeUsage(network)
  const readPool = createClaudePool()
  /** The screen is locked, or the computer sleeps. It may wake up and stay locked. */
  const away = new Set<string>()

  const watch = createLimitsWatch({
    claude: async (previous) => (await readPool(previous)) ?? usage.source(previous),
    codex: createCodexSource({
      command: () => settings.current().codexCmd,
      version: configuration.version,
      async env() {
        const route = await network.envForProvider('codex')
        return route && { ...process.env, ...profileEnv(), ...route }
      },
    }),
    paused: () => away.size > 0 || !shell.ui().windows.isSeen() || !settings.current().limitsShow,
    changed: (snapshot) => shell.broadcast('limits:changed', snapshot),
  })

  const checkProviderAvailability = createAvailability({
    commands: settings.current,
    storedSecretEnv: keys.storedSecretEnv,
    network,
    usage,
  })

  function start() {
    const { power } = shell.ui().desktop
    for (const [leaves, returns] of [
      ['lock', 'unlock'],
      ['suspend', 'resume'],
    ] as const) {
      power.on(leaves, () => away.add(leaves))
      power.on(returns, () => away.delete(leaves))
    }
    watch.start()
  }

  const subsystem = {
    requests: { 'limits:get': watch.getLimits },
    start: [{ name: 'limits', needs: ['window'], run: start }],
    quit: { kills: [{ name: 'limits', run: endConversations }] },
  } satisfies Subsystem

  return {
    ...subsystem,
    getLimits: watch.getLimits,

    /** Where a pane at its limit may go on. */
    candidates(pane: LimitedPane & { storeEnv?: Record<string, string> }, limit: { kind: string; model?: string }) {
      // The pool changes between its subscriptions by itself.
      if (pane.storeEnv?.YELTO_CLAUDE_TERMINAL_POOL === '1') return []
      return limitCandidates(
        pane,
        {
          accounts: network.listAccountsSync(),
          codexSignedIn: (id) => network.codexLogin(id) !== undefined,
          claudeDefaultAccountId: network.getPolicy().claudeAccountId,
        },
        limit,
      )
    },

    async check({ provider, accountId, kind }: LimitCandidateSpec, cwd?: string): Promise<ProviderAvailability> {
      const found = await checkProviderAvailability(provider, cwd, accountId)
      if (kind !== 'model' || found.status !== 'exhausted') return found
      const message = 'Окно прежней модели исчерпано; другая модель в той же беседе может сработать.'
      return { ...found, status: 'available-unverified', message }
    },
  }
}

export type Limits = ReturnType<typeof createLimits>
