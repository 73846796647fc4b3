import { createMemoryKeychain } from '#desktop'
import type { Harness } from '#main/programs/harness'
import type { Network } from '#main/programs/network'
import { createHostedBridge } from './bridge/host.ts'
import { createRouter } from './subsystem.ts'

export { type ChatRequest, chunk, type RouterService, sse, startRouterService } from './test-service.ts'

type SignedOut = (token: string | undefined) => void

/** The router without windows, for Anna, who is signed in. */
export function createTestRouter({ network, harness }: { network: Network; harness: Harness }) {
  const { openCodeConnection: connection } = harness
  const listeners: SignedOut[] = []
  const keychain = { ...createMemoryKeychain() }
  const user = { session: undefined as { token: string; account: { userId: string } } | undefined }
  const signIn = (name: string) => {
    user.session = { token: `token-of-${name}`, account: { userId: name } }
  }
  signIn('anna')
  let opening = Promise.resolve()
  const router = createRouter({
    startBridge: createHostedBridge,
    shell: {
      broadcast() {},
      ui: () => {
        throw new Error('There are no windows here')
      },
    },
    stored: { keychain, on: () => () => {}, keysSettled: () => opening },
    network,
    account: {
      readSession: async () => user.session,
      deviceId: async () => 'device',
      on(event, listener) {
        if (event === 'signedOut') listeners.push(listener as SignedOut)
        return () => {}
      },
      openAccountPortal: () => Promise.reject(new Error('There is no portal here')),
    },
    harness,
    threads: connection,
  })
  return {
    ...router,
    keychain,
    signIn,
    /** The key ring asks for its password, and until the returned function is called nobody knows who is signed in. */
    lock() {
      const { session } = user
      user.session = undefined
      let open = () => {}
      opening = new Promise((resolve) => (open = resolve))
      return () => {
        user.session = session
        open()
      }
    },
    signOut() {
      const token = user.session?.token
      user.session = undefined
      for (const listener of listeners) listener(token)
    },
  }
}
