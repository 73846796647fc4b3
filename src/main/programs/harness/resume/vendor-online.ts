import type { Network } from '#main/programs/network'
import { type HarnessId, programCan } from '#shared/programs/harness'
import { type AccountProvider, builtinAccountId } from '#shared/programs/network'

const TIMEOUT_MS = 5000

export interface VendorOnlineDeps {
  /** The system has a network at all. */
  networkUp(): boolean
  network: Pick<Network, 'accountOfPane' | 'getAccount' | 'fetchForProvider'>
  /** Any HTTP response from these addresses shows that the program's model service can be reached. */
  endpoints: Readonly<Record<AccountProvider, string>>
}

/** Whether the model service of a pane's agent program can be reached now, on the route of the account that it uses. */
export function createVendorOnline({ networkUp, network, endpoints }: VendorOnlineDeps) {
  return async (paneId: string, harness: HarnessId): Promise<boolean> => {
    if (!networkUp()) return false
    // OpenCode may use any service: only the program itself can tell.
    if (!programCan(harness, 'accounts')) return true
    const account = network.getAccount(network.accountOfPane(paneId) ?? '')
    // A program that the user has started by hand in the pane of another one uses its own sign-in.
    const accountId = account?.provider === harness ? account.id : builtinAccountId(harness)
    const init = { method: 'HEAD', signal: AbortSignal.timeout(TIMEOUT_MS) }
    return network.fetchForProvider(harness, endpoints[harness], init, accountId).then(
      (response) => response !== null,
      () => false,
    )
  }
}
