import { isInReach, type Network } from '#main/programs/network'
import { type HarnessId, programCan } from '#shared/programs/harness'
import { type AccountProvider, builtinAccountId } from '#shared/programs/network'

const TIMEOUT_MS = 5000

export interface VendorOnlineDeps {
  /** The system has a network at all. */
  networkUp(): boolean
  network: Pick<Network, 'accountOfPane' | 'getAccount' | 'fetchForProvider' | 'fetchForService'>
  /** Any HTTP response from these addresses shows that the program's model service can be reached. */
  endpoints: Readonly<Record<AccountProvider, string>>
  /** The service that the user has set in the program itself; that of its vendor may be shut off, or there without it. */
  ownService(program: AccountProvider): Promise<string | undefined>
}

/**
 * Whether the model service of a pane's agent program can be reached now, on the route of the account that it uses.
 * `undefined`: only the program itself can tell.
 */
export function createVendorOnline({ networkUp, network, endpoints, ownService }: VendorOnlineDeps) {
  const answers = (request: Promise<Response | null>, own?: string): Promise<boolean> =>
    request.then(
      (response) => response !== null,
      (error) => isInReach(own, error),
    )

  return async (paneId: string, harness: HarnessId): Promise<boolean | undefined> => {
    if (!networkUp()) return false
    // A gateway may lead to a page for signing in, which is none of its own.
    const init: RequestInit = { method: 'HEAD', redirect: 'manual', signal: AbortSignal.timeout(TIMEOUT_MS) }
    if (!programCan(harness, 'accounts')) {
      // OpenCode may use any service, one on this machine too. Where no other answers either, it may be the connection.
      const others = Object.values(endpoints).map((url) => answers(network.fetchForService(url, init)))
      return (await Promise.all(others)).includes(true) || undefined
    }
    const account = network.getAccount(network.accountOfPane(paneId) ?? '')
    // A program that the user has started by hand in the pane of another one uses its own sign-in.
    const accountId = account?.provider === harness ? account.id : builtinAccountId(harness)
    const own = accountId === builtinAccountId(harness) ? await ownService(harness) : undefined
    return answers(network.fetchForProvider(harness, own ?? endpoints[harness], init, accountId), own)
  }
}
