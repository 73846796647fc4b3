import type { HarnessId } from '#shared/programs/harness'

const TIMEOUT_MS = 5000

export interface VendorOnlineDeps {
  /** The system has a network at all. */
  networkUp(): boolean
  /** Requests on the network route of the program; null when that route is closed. */
  fetchForProvider(harness: HarnessId, address: string, init: RequestInit): Promise<unknown>
  /** Any HTTP response from these addresses shows that the program's model service can be reached. */
  endpoints: Partial<Record<HarnessId, string>>
}

/** Whether the model service of an agent program can be reached now. */
export function createVendorOnline({ networkUp, fetchForProvider, endpoints }: VendorOnlineDeps) {
  return async (harness: HarnessId): Promise<boolean> => {
    if (!networkUp()) return false
    const address = endpoints[harness]
    // OpenCode may use any service: only the program itself can tell.
    if (!address) return true
    const init = { method: 'HEAD', signal: AbortSignal.timeout(TIMEOUT_MS) }
    return fetchForProvider(harness, address, init).then(
      (response) => response !== null,
      () => false,
    )
  }
}
