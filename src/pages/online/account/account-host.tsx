import { ErrorBoundary } from '#pages/kit/ui'
import { AccountModal } from './account-modal.tsx'
import { closeAccount, useAccountStore } from './store.ts'

export function AccountHost() {
  const { dialog } = useAccountStore()
  return (
    dialog && (
      <ErrorBoundary label="Окно дало сбой" onClose={closeAccount}>
        <AccountModal onClose={closeAccount} initialRegister={dialog === 'register'} />
      </ErrorBoundary>
    )
  )
}
