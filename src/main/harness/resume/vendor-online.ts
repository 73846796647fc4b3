import type { HarnessId } from '#shared/harness'

const TIMEOUT_MS = 5000

/** Any answer of these shows that the model service can be reached. */
const ENDPOINTS: Partial<Record<HarnessId, string>> = {
  claude: 'https://api.anthropic.com/',
  codex: 'https://chatgpt.com/',
}

export interface VendorOnlineDeps {
  /** The system has a network at all. */
  networkUp(): boolean
  /** Requests on the network route of the program. */
  fetchForProvider(harness: HarnessId, address: string, init: RequestInit): Promise<unknown>
  /** other addresses, for example of a company's own gateway */
  endpoints?: typeof ENDPOINTS
}

/** Whether the model service of an agent program can be reached now. */
export function createVendorOnline({ networkUp, fetchForProvider, endpoints = ENDPOINTS }: VendorOnlineDeps) {
  return async (harness: HarnessId): Promise<boolean> => {
    if (!networkUp()) return false
    const address = endpoints[harness]
    // OpenCode may use any service: only the program itself can tell.
    if (!address) return true
    const init = { method: 'HEAD', signal: AbortSignal.timeout(TIMEOUT_MS) }
    return fetchForProvider(harness, address, init).then(
      () => true,
      () => false,
    )
  }
}
