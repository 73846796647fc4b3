import type { StateStore } from './state-store.ts'

export { testKeychain } from './test-keychain.ts'

/** What a user has stored who has no workspace. */
export const noWorkspaces: Pick<StateStore, 'loadState'> = { loadState: async () => ({ version: 2, workspaces: [] }) }
