import { Backdrop, ErrorBoundary, lazyView, Overlay, useModalDialog } from '#pages/kit/ui'
import { useAchievementsOpen } from './store.ts'

const AchievementsView = lazyView(async () => (await import('./achievements-view.tsx')).AchievementsView)

function AchievementsModal({ onClose }: { onClose(): void }) {
  const element = useModalDialog(onClose)
  return (
    <Overlay>
      <Backdrop onPress={onClose}>
        <div
          ref={element}
          className="ui-dialog ach-window"
          role="dialog"
          aria-modal
          aria-label="Достижения и статистика"
        >
          <ErrorBoundary label="Окно дало сбой" onClose={onClose}>
            <AchievementsView onClose={onClose} />
          </ErrorBoundary>
        </div>
      </Backdrop>
    </Overlay>
  )
}

export const AchievementsHost = () =>
  useAchievementsOpen() && <AchievementsModal onClose={() => useAchievementsOpen.setState(false)} />
