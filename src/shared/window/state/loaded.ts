import type { SavedState } from './types.ts'

/** A first start has nothing but an empty list of workspaces. */
export type LoadedState = Pick<SavedState, 'version' | 'workspaces'> & Partial<SavedState>
