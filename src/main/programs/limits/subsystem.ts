import { configuration, type KeyStore, profileEnv, type Settings, yeltoPath } from '#main/base/platform'
import type { Subsystem } from '#main/base/subsystem'
import type { Network } from '#main/programs/network'
import type { Shell } from '#main/window/shell'
import type { AccountUse, LimitNotice, ProviderAvailability } from '#shared/programs/limits'
import { type LimitedPane, limitCandidates } from './availability/candidates.ts'
import { createAvailability } from './availability/check.ts'
import { USED_UP } from './availability/judgement.ts'
import { createRefusals, type ServedUse } from './availability/refusals.ts'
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

  const refusals = createRefusals(yeltoPath('limit-refusals.json'), network.codexSignedInAs)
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
    requests: { 'limits:get': (all) => watch.getLimits(all) },
    start: [{ name: 'limits', needs: ['window'], run: start }],
    quit: {
      saves: [{ name: 'limits', run: refusals.settled }],
      kills: [{ name: 'limits', run: endConversations }],
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    getLimits: watch.getLimits,

    /** Where a pane at its limit may go on. */
    candidates(
      pane: LimitedPane & { paneId: string; storeEnv?: Record<string, string> },
      limit: { kind: string; model?: string },
    ) {
      // The pool changes between its subscriptions by itself.
      if (pane.storeEnv?.YELTO_CLAUDE_TERMINAL_POOL === '1') return []
      return limitCandidates(
        // The user may have made another account the default since the pane's program began.
        { ...pane, accountId: network.accountOfPane(pane.paneId) ?? pane.accountId },
        {
          accounts: network.listAccountsSync(),
          codexSignedIn: (id) => network.codexLogin(id) !== undefined,
          claudeDefaultAccountId: network.getPolicy().claudeAccountId,
        },
        limit,
      )
    },

    /** Whether this account can serve this model now. Everybody who has to decide that asks here. */
    async check(use: AccountUse, cwd?: string): Promise<ProviderAvailability> {
      const found = await checkProviderAvailability(use, cwd)
      if (use.accountId && (found.status === 'login-required' || found.status === 'available')) {
        network
          .noteLogin(use.accountId, found.status === 'available')
          .catch((error) => console.warn('[limits] вход аккаунта не записан:', error))
      }
      const retryAt = refusals.endOf(use)
      const isFree = found.status === 'available' || found.status === 'available-unverified'
      if (!isFree || retryAt === undefined) return found
      return { ...found, status: 'exhausted', message: USED_UP, retryAt }
    },

    /** The account's own program says that it was stopped at this limit. False: in another account, which it has left since. */
    noteRefusal(use: ServedUse, { kind, model, resetsAt, key }: LimitNotice): boolean {
      if (kind === 'model' && !model) return true
      return refusals.note({ ...use, model: kind === 'model' ? model : undefined }, resetsAt, key)
    },
    noteServed: refusals.served,
    isOfOthers: refusals.isOfOthers,
  }
}

export type Limits = ReturnType<typeof createLimits>
