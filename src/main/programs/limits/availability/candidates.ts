import type { Network } from '#main/programs/network'
import { HARNESS_CAPS, programCan } from '#shared/programs/harness'
import type { LimitCandidateSpec } from '#shared/programs/limits'
import { type AccountProvider, builtinAccountId, CLAUDE_ROUTER_ID } from '#shared/programs/network'

type Accounts = ReturnType<Network['listAccountsSync']>
type Account = Accounts[number]

/** The pane that hit a limit. */
export interface LimitedPane {
  provider: string
  accountId?: string
  sessionId?: string
  /** What the user has the pane run in place of the program's own command. */
  customCommand?: string
}

export interface CandidateDeps {
  accounts: Accounts
  codexSignedIn(accountId: string): boolean
  /** The account of Claude Code panes that name none; empty for the program's own. */
  claudeDefaultAccountId: string
}

/** Another model of the same program in the same conversation. */
function otherModel(provider: AccountProvider, limited = ''): Pick<LimitCandidateSpec, 'label' | 'model'> {
  if (provider === 'codex') return { label: 'Codex · основная модель (та же беседа)', model: '' }
  const model = /sonnet/i.test(limited) ? 'opus' : 'sonnet'
  return { label: `Claude · ${model === 'opus' ? 'Opus' : 'Sonnet'} (та же беседа)`, model }
}

/** Where the pane's conversation may go on, the nearest first. */
export function limitCandidates(
  pane: LimitedPane,
  { accounts, codexSignedIn, claudeDefaultAccountId }: CandidateDeps,
  limit: { kind: string; model?: string },
): LimitCandidateSpec[] {
  type Kind = LimitCandidateSpec['kind']
  const main = (provider: AccountProvider, kind: Kind): LimitCandidateSpec => {
    // Without a name Claude Code would get the policy's account.
    const named = provider === 'claude' && !['', builtinAccountId('claude')].includes(claudeDefaultAccountId)
    const accountId = named ? { accountId: builtinAccountId('claude') } : {}
    return { provider, kind, label: `${HARNESS_CAPS[provider].short} · основной`, ...accountId }
  }
  const spec = ({ provider, id, name, builtin }: Account, kind: Kind): LimitCandidateSpec =>
    builtin
      ? main(provider, kind)
      : { provider, kind, label: `${HARNESS_CAPS[provider].short} · ${name || id}`, accountId: id }
  const usable = (wanted: AccountProvider) =>
    accounts.filter(({ id, provider, builtin, secret }) => {
      if (provider !== wanted || id === CLAUDE_ROUTER_ID) return false
      return builtin || (provider === 'claude' ? !!secret : codexSignedIn(id))
    })

  if (pane.provider === 'opencode') return [main('claude', 'provider'), main('codex', 'provider')]
  if (!programCan(pane.provider, 'accounts')) return []
  const own = pane.provider
  const other = own === 'claude' ? 'codex' : 'claude'
  const mainId = builtinAccountId(own)
  const ownId = pane.accountId || (own === 'claude' && claudeDefaultAccountId) || mainId
  const idOf = ({ id, builtin }: Account) => (builtin ? mainId : id)

  const model: LimitCandidateSpec[] =
    limit.kind === 'model' && pane.sessionId
      ? [
          {
            provider: own,
            kind: 'model',
            ...otherModel(own, limit.model),
            ...(ownId !== mainId && { accountId: ownId }),
          },
        ]
      : []
  const sameProgram = usable(own)
  const unlisted = ownId !== mainId && !sameProgram.some(({ builtin }) => builtin)
  // A command of the user's own begins a new conversation at each start. Codex gets its conversation brought into the account.
  const isWithin = ({ kind }: LimitCandidateSpec) => kind === 'model' || (kind === 'account' && own === 'claude')
  const places: LimitCandidateSpec[] = [
    ...model,
    ...(unlisted ? [main(own, 'account')] : []),
    ...sameProgram.filter((account) => idOf(account) !== ownId).map((account) => spec(account, 'account')),
    main(other, 'provider'),
    ...usable(other)
      .filter(({ builtin }) => !builtin)
      .map((account) => spec(account, 'provider')),
  ]
  return pane.customCommand ? places.filter((place) => !isWithin(place)) : places
}
