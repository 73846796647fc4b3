import { ErrorBoundary } from '#pages/kit/ui'
import { ProfilesModal } from './profiles-modal.tsx'
import { useProfileStore } from './store.ts'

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
