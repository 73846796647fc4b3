import { existsSync } from 'node:fs'
import { fields, flag, idOrNothing, isRecord, oneOf, serialQueue, textOrEmpty } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'
import { HARNESS_CAPS, programsWith } from '#shared/programs/harness'
import {
  type AccountProvider,
  builtinAccountId,
  CLAUDE_ROUTER_ID,
  NET_MODES,
  type NetPolicy,
  PROXY_KINDS,
  type ProxyView,
} from '#shared/programs/network'

export interface NetProxy extends ProxyView {
  /** The link, sealed. */
  secret?: string
  /** In place of `secret`, a link that holds nothing secret. */
  link?: string
  /** The port on which the proxy's tunnel listens; chosen at the first use. */
  localPort?: number
}

export interface NetAccount {
  id: string
  provider: AccountProvider
  name: string
  builtin: boolean
  proxyId: string
  strict: boolean
  /** The sealed login token of a Claude account. */
  secret?: string
  /** The vendor no longer takes that token. */
  signedOut?: true
}

export interface NetFile {
  policy: NetPolicy
  proxies: NetProxy[]
  accounts: NetAccount[]
}

const BUILT_IN: readonly Pick<NetAccount, 'id' | 'provider' | 'name'>[] = [
  ...programsWith('accounts').map((provider) => ({
    id: builtinAccountId(provider),
    provider,
    name: HARNESS_CAPS[provider].short,
  })),
  { id: CLAUDE_ROUTER_ID, provider: 'claude', name: 'Yelto Router' },
]

/** Ids become names of files and folders. */
const safeId = (value: unknown): string => (/^\w[\w:.-]*$/.test(textOrEmpty(value)) ? textOrEmpty(value) : '')

const policyOf = fields<NetPolicy>({
  // What only a newer version knows may forbid the direct way.
  mode: (mode) => (mode === undefined ? 'system' : oneOf(NET_MODES, 'strict')(mode)),
  defaultProxyId: textOrEmpty,
  requireVpn: flag,
  claudeAccountId: textOrEmpty,
})

const proxyOf = fields<NetProxy>({
  id: safeId,
  kind: oneOf(PROXY_KINDS, 'http'),
  name: textOrEmpty,
  server: textOrEmpty,
  summary: textOrEmpty,
  needsEngine: flag,
  secret: idOrNothing,
  link: idOrNothing,
  localPort: (port) =>
    typeof port === 'number' && Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined,
})

const accountOf = fields<NetAccount>({
  id: safeId,
  provider: oneOf(['codex'], 'claude'),
  name: textOrEmpty,
  builtin: flag,
  proxyId: textOrEmpty,
  strict: flag,
  secret: idOrNothing,
  signedOut: (value) => (value === true ? true : undefined),
})

const listOf = <T extends { id: string }>(value: unknown, form: (item: unknown) => T): T[] =>
  (Array.isArray(value) ? value : []).map(form).filter(({ id }) => id)

function normalize(file: Record<string, unknown>): NetFile {
  const stored = listOf(file.accounts, accountOf)
  const builtIn = BUILT_IN.map((known) => ({
    ...accountOf(stored.find(({ id }) => id === known.id)),
    ...known,
    builtin: true,
  }))
  const own = stored.filter(({ id }) => !BUILT_IN.some((known) => known.id === id))
  return {
    policy: policyOf(file.policy),
    proxies: listOf(file.proxies, proxyOf),
    accounts: [...builtIn, ...own.map((account) => ({ ...account, builtin: false }))],
  }
}

/** `network.json`. What is in memory is always what is on the disk: a change that cannot be written changes nothing. */
export function createPolicyFile(path: string, onChange: (before: NetFile, after: NetFile) => void) {
  const changes = serialQueue()
  let unreadable = false
  let known: NetFile | undefined
  const store = atomicJsonFile<NetFile>(path, {
    normalize: (value) => (isRecord(value) && isRecord(value.policy) ? normalize(value) : null),
    // A protection whose rules can't be read may have forbidden the direct way, so that stays closed until the user decides.
    fallback() {
      unreadable = existsSync(path)
      return normalize(unreadable ? { policy: { mode: 'strict' } } : {})
    },
  })

  function read(): NetFile {
    if (known && !unreadable) return known
    unreadable = false
    known = store.loadSync()
    return known
  }

  return {
    path,
    read,

    /** The file is there but can't be understood. */
    problem(): string | undefined {
      read()
      return unreadable
        ? `настройки не прочитаны (${path}), и сеть для агентов закрыта, пока вы не настроите её заново`
        : undefined
    },

    /** `edit` changes a copy in place. */
    change<Answer>(edit: (file: NetFile) => Answer): Promise<Answer> {
      return changes.run(async () => {
        const before = read()
        const file = structuredClone(before)
        const answer = edit(file)
        if (JSON.stringify(file) === JSON.stringify(before)) return answer
        const encrypted = [...file.proxies, ...file.accounts].some(({ secret }) => secret)
        await store.write(Object.assign({ version: 1, encrypted }, file))
        known = file
        unreadable = false
        onChange(before, file)
        return answer
      })
    },

    settled: changes.settled,
  }
}

export type PolicyFile = ReturnType<typeof createPolicyFile>

export const proxyIdIn = ({ proxies }: NetFile, id: string): string =>
  proxies.some((each) => each.id === id) ? id : ''
