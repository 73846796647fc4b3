import { ErrorBoundary, lazyView } from '#pages/kit/ui'
import { useProfileStore } from './store.ts'

const ProfilesModal = lazyView(async () => (await import('./profiles-modal.tsx')).ProfilesModal)

const close = (): void => useProfileStore.getState().setModal(false)

export function ProfilesHost() {
  const open = useProfileStore(({ modal }) => modal)
  return (
    open && (
      <ErrorBoundary label="Окно дало сбой" onClose={close}>
        <ProfilesModal onClose={close} />
      </ErrorBoundary>
    )
  )
}
