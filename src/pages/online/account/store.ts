import { create } from 'zustand'

interface AccountStore {
  /** The mode in which the dialog starts, while it is open. */
  dialog?: 'login' | 'register'
}

export const useAccountStore = create<AccountStore>(() => ({}))

export const openAccount = (dialog: 'login' | 'register' = 'login'): void => useAccountStore.setState({ dialog })
export const closeAccount = (): void => useAccountStore.setState({ dialog: undefined })
/** Somebody else is signed in, or nobody: all that shows the account asks again. */
export const accountChanged = (): void => useAccountStore.setState({})
