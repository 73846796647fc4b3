import { join } from 'node:path'
import { lazy, type Subsystem } from '#main/base/subsystem'
import type { Library } from '#main/library/items'
import type { AccountService } from '#main/online/account'
import type { Network } from '#main/programs/network'
import type { Skills } from '#main/programs/skills'
import type { Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { text } from '#shared/base'
import type { StatsStore } from './counters/store.ts'
import { saveCard } from './tokens/save-card.ts'

export interface StatisticsDeps {
  /** The folder of the built programs. */
  dist: string
  userData: string
  shell: Pick<Shell, 'broadcast'>
  network: Pick<Network, 'listAccountsSync' | 'codexHomeFor'>
  account: Pick<AccountService, 'getAccount' | 'on'>
  terminals: Pick<Terminals, 'on'>
  skills: Pick<Skills, 'on'>
  library: Pick<Library, 'on'>
}

/** What the user did and achieved, and how many tokens the agents spent. All of it stays on this machine. */
export function createStatistics(deps: StatisticsDeps) {
  const { dist, userData, shell, network, account, terminals, skills, library } = deps
  let loading: Promise<StatsStore> | undefined
  /** Events that come while the file is being read wait here, in their order. */
  const stats = () =>
    (loading ??= import('./counters/store.ts').then(async ({ loadStats }) => {
      const path = join(userData, 'stats.json')
      const store = await loadStats(path, (unlocked) => shell.broadcast('stats:unlocked', unlocked))
      store.onAccountChanged((await account.getAccount()).userId)
      return store
    }))
  account.on('changed', (userId) => void loading?.then((store) => store.onAccountChanged(userId)))
  const flush = { name: 'stats', run: async () => (await loading)?.flush() }

  const codexAccountHomes = () =>
    network
      .listAccountsSync()
      .filter(({ provider, builtin }) => provider === 'codex' && !builtin)
      .map(({ id }) => network.codexHomeFor(id))
  const tokens = lazy(async () =>
    (await import('./tokens/service.ts')).createTokenStatistics({ dist, codexAccountHomes }),
  )

  const recordEvent = (name: string, payload: Record<string, unknown>): void => {
    const arrived = Date.now()
    void stats().then((store) => store.recordEvent(name, payload, arrived))
  }
  // Pages tell it of the panes that they show; one that was closed would count as running for ever.
  terminals.on('exited', ({ paneId }) => {
    if (loading) recordEvent('agent_exited', { paneId })
  })

  skills.on('created', (id) => recordEvent('skill_created', { id }))
  library.on('installed', (id) => recordEvent('library_installed', { id }))

  return {
    requests: {
      'stats:get': async () => (await stats()).getStatsSnapshot(),
      'stats:record': (name, payload) => recordEvent(text(name), payload),
      'usage:summary': async (force) => (await tokens()).getUsageSummary(force),
      'usage:saveCard': saveCard,
    },
    // Twice: the pages report their last typing while they close.
    quit: { saves: [flush], finals: [flush] },
  } satisfies Subsystem
}
